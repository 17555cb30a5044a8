import type { Credentials } from '@tesselwick/desktop/types/partitions.ts'
import type { SignInRequest } from '../../../src/shared/browser/security.ts'

type Waiting = Omit<SignInRequest, 'id'> & {
  /** The page's id. */
  contentsId: string
}
type Reply = (credentials: Credentials | null) => void

/** The sign-ins that pages are waiting for. What the person types goes straight to the reply and is never stored. */
export type SignInRequests = {
  /** Returns the request's id. */
  add(request: Waiting, reply: Reply): string
  /** Returns false if the request is no longer waiting. Null means "Cancel". */
  answer(id: string, credentials: Credentials | null): boolean
  /** Call when the page no longer waits for any sign-in. */
  dropGuest(contentsId: string): void
  /** Oldest first. */
  list: () => SignInRequest[]
}

export function createSignInRequests(changed: () => void): SignInRequests {
  const waiting = new Map<string, { contentsId: string; request: Omit<SignInRequest, 'id'>; reply: Reply }>()
  let added = 0
  return {
    add({ contentsId, ...request }, reply) {
      const id = String(++added)
      waiting.set(id, { contentsId, request, reply })
      changed()
      return id
    },
    answer(id, credentials) {
      const asked = waiting.get(id)
      if (!asked) return false
      waiting.delete(id)
      changed()
      asked.reply(credentials)
      return true
    },
    dropGuest(contentsId) {
      const dropped = Array.from(waiting).filter(([, asked]) => asked.contentsId === contentsId)
      if (!dropped.length) return
      for (const [id] of dropped) waiting.delete(id)
      changed()
      for (const [, { reply }] of dropped) reply(null)
    },
    list: () => Array.from(waiting, ([id, { request }]) => ({ id, ...request })),
  }
}
