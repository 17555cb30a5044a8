// Runs inside the window that window.bench.ts opens, and returns how long each of these takes there, in milliseconds.
import { openPort } from '@tesselwick/desktop/page/port.ts'
import { rpcClient } from '../../src/client/common/base/rpc/client.ts'

const echo = openPort()
/**
 * The listener is added as soon as the port is made. The promise keeps its result, so timeEcho may
 * be called long after the port has opened.
 */
const isOpen = new Promise((resolve) => echo.addEventListener('open', resolve, { once: true }))

/**
 * The first call isn't timed, so one-time setup stays out of the mean. The calls run one at a
 * time: 1,000 in 250 ms give 0.25.
 */
async function each(times: number, work: () => Promise<unknown>) {
  await work()
  const began = performance.now()
  for (let time = 0; time < times; time++) await work()
  return (performance.now() - began) / times
}

Object.assign(globalThis, {
  timeCall: () => each(1000, () => rpcClient.utils.displayProtocol.call()),
  timeEcho: async () => {
    await isOpen
    return each(1000, () => {
      // The listener is added before sending, and takes the next message as the answer. That works
      // because only one is under way at a time.
      const answer = new Promise((resolve) => echo.addEventListener('message', resolve, { once: true }))
      echo.send('{"json":null}')
      return answer
    })
  },
  async timeFile(address: string) {
    const began = performance.now()
    const { body } = await fetch(address)
    const reader = body!.getReader()
    while (!(await reader.read()).done);
    return performance.now() - began
  },
})
