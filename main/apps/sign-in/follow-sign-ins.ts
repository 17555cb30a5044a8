import { publisher } from '../../base/publisher.ts'
import { getCaptureEnvironment } from '../../diagnostics/exceptions/environment.ts'
import { checkNow, signInsCheckedAt } from '../checks/sign-in-checks.ts'

/** The first window and the first turn need the computer for themselves. */
const FIRST_CHECK_MS = 60_000
const CHECK_EVERY_MS = 24 * 60 * 60_000
const LOOK_EVERY_MS = 60 * 60_000

const isOnline = () => getCaptureEnvironment().platformApiAnswers?.() !== false

/** Finds out which apps signed the person out: after the start, once a day, and back online when that is due. Answers what ends it. */
export function followSignIns(): () => void {
  const checkIfDue = () => {
    const last = signInsCheckedAt()
    // A clock that was set back must not keep it waiting.
    if (last === undefined || Math.abs(Date.now() - last) >= CHECK_EVERY_MS) void checkNow(isOnline)
  }
  let looks: NodeJS.Timeout | undefined
  const first = setTimeout(() => {
    checkIfDue()
    looks = setInterval(checkIfDue, LOOK_EVERY_MS).unref()
  }, FIRST_CHECK_MS).unref()
  const leave = publisher.subscribe('network.status.updated', () => looks && checkIfDue())
  return () => {
    clearTimeout(first)
    clearInterval(looks)
    leave()
  }
}
