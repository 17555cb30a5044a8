import { createHmac, randomBytes } from 'node:crypto'
import { isSameSecret } from '@tesselwick/shared/processes/is-same-secret.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { getWorkspaceServerURL } from '../../providers/server/server-url.ts'

/** The workspace server's path for agents' DevTools connections to the tabs of their chats. */
const CDP_BASE_PATH = '/cdp'
const TASK_SEGMENT = '/chat-sessions/'

/** Never leaves this process. Each session's secret is derived from it and opens only its own chat's tabs. */
const launchKey = randomBytes(32)
const secretOf = (chatId: string, sessionId: string) => createHmac('sha256', launchKey).update(`${chatId}/${sessionId}`).digest('hex')

export const cdpBridgePath = ({ chatId, sessionId }: OfSession): string =>
  `${CDP_BASE_PATH}/${secretOf(chatId, sessionId)}${TASK_SEGMENT}${chatId}/${sessionId}`

/** The address at which a session's browser program reaches the tabs of its chat. */
export const cdpBridgeAddress = (of: OfSession): string => getWorkspaceServerURL().replace(/^http/, 'ws') + cdpBridgePath(of)

/** Reads from an upgrade's path whose tabs it asks for. Returns nothing for other paths. The ids are not validated. */
export function parseCdpBridgePath(url: string): { chatId: string; sessionId: string } | 'refused' | undefined {
  const [path] = url.split('?', 1)
  if (!path.startsWith(`${CDP_BASE_PATH}/`)) return undefined
  const [, secret, chatId, sessionId] =
    new RegExp(`^([^/]+)${TASK_SEGMENT}([^/]+)/([^/]+)$`).exec(path.slice(CDP_BASE_PATH.length + 1)) ?? []
  return secret !== undefined && isSameSecret(secret, secretOf(chatId, sessionId)) ? { chatId, sessionId } : 'refused'
}
