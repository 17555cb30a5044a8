import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { APPS_HREF, chatHref, INBOX_HREF, LINK_ADDRESSES, pathOf, taskHref } from '../../../../shared/screen-routes.ts'
import type { ListedRequest } from '../timeline/timeline.ts'

/** Parts of the app that ask models outside of a chat, by the name that the request log uses. */
const SURFACES: Readonly<Record<string, { label: string; href?: string }>> = {
  agent: { label: 'Apps', href: APPS_HREF },
  apps: { label: 'Apps', href: APPS_HREF },
  inbox: { label: 'Your chats', href: INBOX_HREF },
  projects: { label: 'Projects' },
  settings: { label: 'Settings', href: pathOf(LINK_ADDRESSES.setting, { name: 'General' }) },
}
const surfaceOf = ({ surface }: ListedRequest) =>
  surface !== null && Object.hasOwn(SURFACES, surface) ? SURFACES[surface] : { label: APP_NAME }

/** The name of the place that a request came from. */
export const originOf = (row: ListedRequest): string => (row.chatId === null ? surfaceOf(row).label : row.chatTitle || 'Deleted chat')

/** The address of the place that a request came from, while it exists. */
export function originHref(row: ListedRequest): string | undefined {
  const { chatId, chatTitle, purpose, sessionId } = row
  if (chatId === null) return surfaceOf(row).href
  if (!chatTitle || !ChatIdSchema.safeParse(chatId).success) return undefined
  return purpose === 'task' && sessionId !== null ? taskHref(sessionId, chatId) : chatHref(chatId)
}
