import { z } from 'zod'

const StatusSchema = z.enum(['not-asked', 'provisional', 'allowed', 'denied', 'unsupported'])
/** Where the person stands on the app's notifications. `unsupported`: this system has no such question. */
export type NotificationStatus = z.infer<typeof StatusSchema>
/** `error`: why the system said no without asking anyone. */
export type NotificationAnswer = { granted: boolean; error?: string }

let answered: NotificationStatus | undefined

/** Only macOS asks a person, and the piece that asks there is not part of this build. The environment stands in for such a system. */
export const notificationStatus = (): NotificationStatus =>
  answered ?? StatusSchema.catch('unsupported').parse(process.env.TESSELWICK_NOTIFICATION_STATUS)

/** Has the system ask the person, unless they have answered before. */
export async function requestNotifications(): Promise<NotificationAnswer> {
  const scripted = process.env.TESSELWICK_NOTIFICATION_ANSWER
  if (!scripted) return { granted: notificationStatus() === 'allowed' }
  answered = scripted === 'denied' ? 'denied' : 'allowed'
  return { granted: answered === 'allowed' }
}
