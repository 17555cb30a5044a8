import type { Guest } from '../../types/guests.ts'
import type { FreshPage } from '../app-window.ts'
import type { Session } from '../pipe.ts'

/**
 * What the guests' room tells of each guest, so that the rules of its partition hold from the first request on. The `Fetch` domain of a
 * guest's own sessions is theirs alone.
 */
export type GuestRules = {
  /** Of a page that the browser still holds, whosever it is: until `claim`, nothing that it asks for is let through. */
  begin(page: FreshPage): RulesOfGuest
}

export type RulesOfGuest = {
  /** A frame or worker in the guest, with a session of its own. Call it before that one is let run. */
  join(session: Session, target: { targetId: string; type: string }): void
  /** The guest is the app's. Answers once its page may load. */
  claim(guest: Guest, partition: string): Promise<void>
  /** What the element's "permissionrequest" asks. */
  permits(permission: string, address: string): Promise<boolean>
  /** The guest is gone. */
  end(): void
}
