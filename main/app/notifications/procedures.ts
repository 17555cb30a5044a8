import { startProgram } from '@tesselwick/shared/processes/start-program.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { procedure } from '../../base/procedures.ts'
import { getDesktop } from '../desktop.ts'
import { getAppWindows } from '../windows/current-windows.ts'
import { isClickScripted, notificationStatus, requestNotifications } from './permission.ts'
import { presentNotification, showTestNotification } from './present.ts'
import { notificationSettingsTarget } from './settings-target.ts'

const system = () => getDesktop().capabilities.system
const comeForward = () => getAppWindows().comeForward().catch(captureFor('notifications'))

/** How long setup waits for a person to click its notification. */
const TEST_TIMEOUT_MS = 60_000

async function openNotificationSettings(): Promise<boolean> {
  const target = notificationSettingsTarget({})
  if (!target) return false
  if ('url' in target) return (await system()?.openAddress(target.url))?.ok ?? false
  return new Promise((resolve) => {
    const child = startProgram(target.command, target.args, { detached: true, isPersons: true, stdio: 'ignore' })
    child.once('spawn', () => {
      child.unref()
      resolve(true)
    })
    child.once('error', (error) => {
      logger.warn(`Couldn't start ${target.command}`, error)
      resolve(false)
    })
  })
}

export const notifications = {
  /** Returns whether the app may send notifications. If the system asks the person for that, it does so now. */
  request: procedure.handler(requestNotifications),
  status: procedure.handler(notificationStatus),
  /** Shows setup's notification and returns whether it was clicked in time. */
  testInSetup: procedure.handler(async () => {
    const shows = system()
    const options = { comeForward, isClickScripted: isClickScripted(), timeoutMs: TEST_TIMEOUT_MS }
    return { answer: (shows && (await showTestNotification(shows, options))) ?? ('timed-out' as const) }
  }),
  hasSettings: procedure.handler(() => notificationSettingsTarget({}) !== undefined),
  openSettings: procedure.handler(openNotificationSettings),
  /** Shows a test notification. `supported` is false if the computer can't show any, and a reason may be given. */
  test: procedure.handler(async () => {
    const shows = system()
    const content = { title: 'Notifications work', body: 'You’ll hear from Tesselwick here when a chat is done.' }
    const shown = shows && (await presentNotification(shows, content, comeForward))
    return { supported: shown?.ok === true, ...(shown?.ok === false && { why: shown.error.message }) }
  }),
}
