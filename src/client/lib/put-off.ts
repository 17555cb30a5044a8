import type { Api } from '../../shared/bridge.ts'
import { api } from './bridge-api.ts'

/** Does work after a while, or at once when the window or the app closes before that. The answered function calls it off. */
export function putOff(work: () => void | Promise<void>, afterMs: number, page: Pick<Api, 'onLeaving'> | undefined = api): () => void {
  const callOff = () => {
    clearTimeout(timer)
    stopHearing?.()
  }
  const doNow = () => {
    callOff()
    return work()
  }
  const timer = setTimeout(() => void doNow(), afterMs)
  const stopHearing = page?.onLeaving(doNow)
  return callOff
}
