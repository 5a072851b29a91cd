// The preload script of the hidden page that decodes a Wi-Fi camera's H.264 stream.
import { connectToMain } from "@vistrel/shell/page";
import {
  WIFI_DECODER_MESSAGE_CHANNEL,
  WIFI_DECODER_PORT_CHANNEL,
} from "../../shared/contract/wifi-decoder.ts";
import { StreamDecoder } from "./stream-decoder.ts";

connectToMain().on(WIFI_DECODER_PORT_CHANNEL, (_payload, [port]) => {
  const decoder = new StreamDecoder((message) =>
    port!.postMessage({ channel: WIFI_DECODER_MESSAGE_CHANNEL, ...message }),
  );
  port!.addEventListener("message", ({ data }) => decoder.receive(data));
  decoder.start();
});
