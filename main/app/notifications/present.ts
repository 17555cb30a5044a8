import { ok, type Result } from '@tesselwick/shared/result.ts'
import type { System } from '@tesselwick/desktop/types/system.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'

type Shows = Pick<System, 'notify'>
type Content = { title: string; body: string }

/** Shows a system notification. Returns a function that removes it. The first click runs `onClick`. */
export async function presentNotification(system: Shows, { body, title }: Content, onClick: () => unknown): Promise<Result<() => void>> {
  let isClicked = false
  const shown = await system.notify({
    title,
    body,
    onClick() {
      if (isClicked) return
      isClicked = true
      Promise.try(onClick).catch(captureFor('notifications'))
    },
  })
  if (shown.ok) return ok(() => shown.value.withdraw())
  logger.warn(`A notification could not be shown: ${shown.error.message}`)
  return shown
}

/** Long enough to see the notification while watching a scripted setup. */
const SCRIPTED_CLICK_MS = 1500
type TestAnswer = 'clicked' | 'timed-out'

/** Shows a notification for the person to click. Returns whether they did in time, or undefined if notifications can't be shown. */
export async function showTestNotification(
  system: Shows,
  { comeForward, isClickScripted, timeoutMs }: { comeForward: () => unknown; isClickScripted?: boolean; timeoutMs: number },
): Promise<TestAnswer | undefined> {
  const answer = Promise.withResolvers<TestAnswer>()
  const onClick = () => {
    answer.resolve('clicked')
    return comeForward()
  }
  const content = { title: 'Notifications work', body: 'Click here to finish setting them up.' }
  if (!(await presentNotification(system, content, onClick)).ok) return undefined
  const timer = isClickScripted ? setTimeout(onClick, SCRIPTED_CLICK_MS) : setTimeout(() => answer.resolve('timed-out'), timeoutMs)
  return answer.promise.finally(() => clearTimeout(timer))
}
