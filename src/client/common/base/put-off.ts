import type { Api } from '../../../shared/bridge.ts'
import { api } from './bridge-api.ts'

/** Runs work after a delay, or at once if the window or the app closes first. Returns a function that cancels it. */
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
