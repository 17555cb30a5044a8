import os from 'node:os'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { platformServices } from './from-above.ts'
import { getToken } from './session/session-store.ts'

/** How the app names itself to its makers' platform. */
export const APP_CLIENT_NAME_OSTREL = 'tesselwick-desktop'
/** Names the chat session whose prompt cache at the provider a request belongs to. */
export const CLIENT_SESSION_ID_HEADER = 'x-client-session-id'

/** The session whose cached beginning a request shares: a task's is its chat's. */
export function cacheSessionFor({ chatId, sessionId }: OfSession): SessionId {
  try {
    return sessionOfChat(chatId) ?? sessionId
  } catch {
    // The chats were not read yet.
    return sessionId
  }
}

/** A token that fits into a header. One that doesn't would be quoted by the error of each request that it is to go with. */
export const BearerTokenSchema = z.string().regex(/^[\x21-\x7e]+$/)

/** For requests that need no account: they stay unlinked to it. */
export function getAnonymousPlatformApiHeaders(): Record<string, string> {
  const { appVersion } = platformServices()
  return {
    'user-agent': `Tesselwick/${appVersion} (${process.platform}; ${process.arch})`,
    'x-client-arch': process.arch,
    'x-client-name': APP_CLIENT_NAME_OSTREL,
    'x-client-os-version': os.release(),
    'x-client-platform': process.platform,
    'x-client-version': appVersion,
  }
}

/** For every request on the person's account. */
export function getPlatformApiHeaders(): Record<string, string> {
  const token = getToken()
  return { ...getAnonymousPlatformApiHeaders(), ...(token !== undefined && { authorization: `Bearer ${token}` }) }
}
