import os from 'node:os'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { platformServices } from './services.ts'
import { getToken } from './session/session-store.ts'

/** How the app identifies itself to the platform. */
export const APP_CLIENT_NAME_OSTREL = 'tesselwick-desktop'
/** Names the session whose prompt cache at the provider a request can use. */
export const CLIENT_SESSION_ID_HEADER = 'x-client-session-id'

/** The session whose cached prompt a request shares. A task uses its chat's. */
export function cacheSessionFor({ chatId, sessionId }: OfSession): SessionId {
  try {
    return sessionOfChat(chatId) ?? sessionId
  } catch {
    return sessionId
  }
}

/** A token that is valid in a header. An invalid one would be quoted in the error of each request that uses it. */
export const BearerTokenSchema = z.string().regex(/^[\x21-\x7e]+$/)

/** For requests that need no account, so that they can't be linked to it. */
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

/** For all requests that use the person's account. */
export function getPlatformApiHeaders(): Record<string, string> {
  const token = getToken()
  return { ...getAnonymousPlatformApiHeaders(), ...(token !== undefined && { authorization: `Bearer ${token}` }) }
}
