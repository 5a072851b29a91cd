import { figure, title } from "./figures.ts";
import { openCloudPage } from "./page/cloud-page.ts";
import { capture } from "./page/microscope-page.ts";
import { closeBrowser } from "./page/open-page.ts";

/** Milliseconds until the next paint after each step of choosing a patient. */
async function timeChoice(patientCount: number): Promise<Map<string, number>> {
  const { page, cloud, settled } = await openCloudPage({ captures: [capture("photo", "L2/A")] });
  cloud.patients = Array.from({ length: patientCount }, (_, i) => ({ id: `P-${i}`, number: i + 1 }));
  const steps = {
    "open the dialog": () => page.evaluate("openUploadDialogButton.click()").then(settled),
    "open the list": () => page.evaluate(`document.querySelector("#patientSelect-ts-control").click()`),
    "type a letter that matches all": () => page.keyboard.press("P"),
    "type a digit": () => page.keyboard.insertText("-4"),
    choose: () => page.keyboard.press("Enter"),
  };
  const times = new Map<string, number>();
  for (const [name, step] of Object.entries(steps)) {
    const start = performance.now();
    await step();
    await page.evaluate("new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)))");
    times.set(name, performance.now() - start);
  }
  return times;
}

title("Choosing among 5,000 patients");
try {
  const few = await timeChoice(10);
  for (const [name, time] of await timeChoice(5000))
    figure(name, time, "ms", `${few.get(name)!.toFixed(0)} ms with 10 patients`);
} finally {
  await closeBrowser();
}
