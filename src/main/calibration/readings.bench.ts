import { openCaptureFixture } from "../../../test/capture-fixture.ts";
import { figure, median, title } from "../../../test/figures.ts";

const READINGS = 1000;
const modes = ["1280x720@30 NV12"];

title("One magnification refresh and button poll in the frame loop");
for (const device of [
  { name: "Plain camera" },
  { name: "Dino-Lite", magnification: 215 },
  { name: "Smart G-Scope", family: "gscope", gscope: { mode: 1 } },
]) {
  process.env.FRAMEKIT_SIMULATION = JSON.stringify({ devices: [{ ...device, modes }] });
  const { service, settings, openCamera, close } = openCaptureFixture();
  await openCamera();
  service.magnification.refreshMagnification();
  let writes = 0;
  const update = settings.update.bind(settings);
  settings.update = (changes) => {
    writes += 1;
    return update(changes);
  };
  const times = Array.from({ length: READINGS }, () => {
    const startedAt = performance.now();
    service.magnification.refreshMagnification();
    service.vendor.pollHardwareCapture(service.core.open.selectedCamera!);
    return performance.now() - startedAt;
  });
  // The longest time would be that of a garbage collection.
  figure(
    `${device.name}, 99th percentile of ${READINGS}`,
    times.toSorted((a, b) => a - b)[0.99 * READINGS]!,
    "ms",
    `median ${median(times).toFixed(2)} ms; limit 5`,
    5,
  );
  figure(`${device.name}, settings writes`, writes, "", "none", 0);
  await close();
}
