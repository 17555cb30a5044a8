import { z } from 'zod'
import { nativeModule, type NativeModule } from '../../base/mac/mac-pieces.ts'
import { APP_FLAVOR } from '../launch/build.ts'

const StatusSchema = z.enum(['not-asked', 'provisional', 'allowed', 'denied', 'unsupported'])
const NotificationStatusSchema = z.object({ status: StatusSchema })
/** Whether the person allows the app's notifications. `unsupported` means that this system doesn't ask. */
export type NotificationStatus = z.infer<typeof StatusSchema>

const AnswerSchema = z.union([
  z.object({ error: z.string() }).transform(({ error }) => ({ granted: false, error })),
  z.object({ granted: z.boolean() }),
])
/** `error` is why the system refused without asking anyone. */
type NotificationAnswer = { granted: boolean; error?: string }

type NotificationPermission = {
  notificationStatus: () => Promise<NotificationStatus>
  /** Makes the system ask the person, unless they have already answered. */
  requestNotifications: () => Promise<NotificationAnswer>
  /** Whether the environment also simulates the click on setup's notification. */
  isClickScripted: () => boolean
}

type Given = {
  module: NativeModule | undefined
  environment: Record<string, string | undefined>
  /** Whether the environment may simulate the system's question and the person's answer. */
  mayBeScripted: boolean
}

/** Only macOS asks whether an app may send notifications, and only the native module can trigger the question. */
export function createNotificationPermission({ environment, mayBeScripted, module }: Given): NotificationPermission {
  let hasAskedSystem = false
  let answered: NotificationStatus | undefined
  const scriptedAnswer = () => (mayBeScripted ? environment.TESSELWICK_NOTIFICATION_ANSWER : undefined)

  return {
    isClickScripted: () => scriptedAnswer() === 'clicked',
    async notificationStatus() {
      const scripted = StatusSchema.safeParse(environment.TESSELWICK_NOTIFICATION_STATUS)
      if (mayBeScripted && scripted.success && !hasAskedSystem) return answered ?? scripted.data
      if (!module) return 'unsupported'
      return NotificationStatusSchema.parse(JSON.parse(await module.notificationStatus())).status
    },
    async requestNotifications() {
      const scripted = scriptedAnswer()
      if (scripted) {
        answered = scripted === 'denied' ? 'denied' : 'allowed'
        return { granted: answered === 'allowed' }
      }
      if (!module) return { granted: false }
      hasAskedSystem = true
      return AnswerSchema.parse(JSON.parse(await module.requestNotifications()))
    },
  }
}

export const { isClickScripted, notificationStatus, requestNotifications } = createNotificationPermission({
  module: nativeModule,
  environment: process.env,
  mayBeScripted: APP_FLAVOR.kind !== 'release',
})
