import { ulid } from 'ulid'
import { idCreatedAt, nextUlid } from './mint.ts'

/** The latest moment that a record can have, because its year must have four digits. What claims to be later is damaged or invented. */
const LAST_MOMENT = Date.UTC(9999, 0)

/**
 * The order in which things were added to a chat. It is kept in the moments of the chat's records and ids, each of which is later than those
 * before it, although clocks are set back and differ between computers. So in a chat that a wrong clock has dated ahead, these moments say
 * nothing about the time. Other chats aren't affected.
 */
export class ChatOrder {
  /** Nothing new may be earlier than this. */
  #from = 0

  /** Call this for the moments of everything that the chat already has. */
  follow(moment: number): void {
    if (moment < LAST_MOMENT) this.#from = Math.max(this.#from, moment + 1)
  }

  /** The moment for a new record. Records that are made at once may share it. */
  next(now: number): Date {
    this.#from = Math.max(this.#from, now)
    return new Date(this.#from)
  }

  /** A moment that nothing else in the chat has. */
  nextAlone(now: number): Date {
    const alone = this.next(Math.max(now, this.#from + 1))
    this.follow(alone.getTime())
    return alone
  }

  /** The moment for something that happened at this time. Only in a chat that is dated ahead does it come after everything else. */
  placeOf(happened: number, now: number): Date {
    if (this.#from > now) return this.nextAlone(now)
    this.follow(happened)
    return new Date(happened)
  }

  /** The part of a new id that sorts. */
  nextUlid(): string {
    const id = nextUlid()
    const made = idCreatedAt(id)
    if (made < this.#from) return ulid(this.#from++)
    this.#from = made
    return id
  }
}
