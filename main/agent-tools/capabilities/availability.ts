import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionRole } from '../../shell/contracts.ts'
import type { Capability } from './capability.ts'

/** Returns the role of a session. A session that isn't known to be the chat's own gets the rights of a task. */
export function callerRole(chatId: ChatId, sessionId: SessionId): SessionRole {
  try {
    return sessionOfChat(chatId) === sessionId ? 'chat' : 'task'
  } catch {
    // No workspace is open, or its chats haven't been read yet.
    return 'task'
  }
}

type Placed = Pick<Capability, 'name' | 'where'>

/**
 * Returns why a session with this role can't call the capability here, or undefined if it can. Tools, commands and scripts all refuse in
 * these words.
 */
export function unavailableReason(capability: Placed, role: SessionRole): string | undefined {
  const { name, where } = capability
  if (refusedForRole(capability, role))
    return where?.roleRefusal ?? `only the chat has ${name}. Say in your report what the chat should do with it.`
  return isHere(capability) ? undefined : `${name} is not available on this computer.`
}

/** Whether any session can call it, in this build and on this computer. */
export const isHere = ({ where }: Pick<Capability, 'where'>): boolean =>
  (where?.platforms?.includes(process.platform) ?? true) && (where?.available?.() ?? true)

export const refusedForRole = ({ where }: Placed, role: SessionRole): boolean => where?.roles?.includes(role) === false

const roleRefusals = new Map<string, Set<string>>()

/** Notes that a task was refused something, so that the chat is told with the task's outcome. */
export function noteRoleRefusal(sessionId: SessionId, label: string): void {
  const noted = roleRefusals.get(sessionId)
  if (noted) noted.add(label)
  else roleRefusals.set(sessionId, new Set([label]))
}

/** Returns and clears what was noted for a session. */
export function takeRoleRefusals(sessionId: SessionId): string[] {
  const noted = roleRefusals.get(sessionId)
  roleRefusals.delete(sessionId)
  return Array.from(noted ?? [])
}
