// The client's side of OPAQUE (RFC 9807). Stretching a password takes a second and 256 MiB, so it has a thread of its own.
import { client, ready } from '@serenity-kit/opaque'

export type Client = typeof client

onmessage = async ({
  data: { step, input },
  ports: [port],
}: MessageEvent<{ step: keyof Client; input: never }>) => {
  try {
    await ready
    port!.postMessage({ output: client[step](input) })
  } catch (failure) {
    port!.postMessage({ error: String(failure), isTrap: failure instanceof WebAssembly.RuntimeError })
  }
}
