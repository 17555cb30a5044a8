import { setTimeout as wait } from 'node:timers/promises'
import { updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import type { Draft, DraftOp, DraftsSnapshot } from '../../../src/shared/drafts.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { notedHere } from '../../base/noted-here.ts'
import { PlainError } from '../../base/plain-error.ts'
import { readArrivals, type Arrivals } from '../../draft-files/arriving.ts'

/** Requests that this computer has known for longer are not carried out: it was asleep, and the person has probably moved on. */
export const SEND_FRESH_MS = 10 * 60_000
/** A sync service brings a message's files one by one. The message is sent once nothing has changed for this long. */
const STILL_MS = 10_000
/** After this time, a message goes without files that are still being brought. */
const ARRIVE_WITHIN_MS = 2 * 60_000
const LOOK_EVERY_MS = 1000
/** How long it is remembered which requests were carried out. A sync service may bring back a draft long after it was sent. */
const REMEMBER_MS = 30 * 24 * 3600 * 1000

const capture = captureFor('drafts')

type Message = { chatId: ChatId; draftId: string; projectId?: string; words: string }

export type AskedDrafts<Model> = {
  apply: (ops: DraftOp[]) => void | Promise<void>
  deviceId: string
  /** Returns the model with which a draft will be sent. Throws if there is none. */
  findModel: (chatId: ChatId | undefined) => Promise<Model>
  now?: () => number
  pause?: (ms: number) => Promise<unknown>
  readFolder?: (folder: string) => Promise<Arrivals>
  requests?: Requests
  send: (message: Message, model: Model) => Promise<unknown>
  /** Creates a chat. If its first message can't be sent, `dropChat` removes it again. */
  startChat: (words: string) => Promise<ChatId>
  dropChat: (chatId: ChatId) => Promise<unknown>
  /** Tells the person that a draft wasn't sent, and why. */
  tellUnsent: (draft: Draft, reason: string) => void
  /** Called with all drafts there are. What was told about others is over. */
  keepTold: (drafts: readonly Draft[]) => void
  watch: (onSnapshot: (snapshot: Pick<DraftsSnapshot, 'areAllHere' | 'drafts'>) => void) => () => void
}

/**
 * Sends drafts that another device asked this computer to send, in the same way as a window would. A phone runs no agent, so its Send
 * button names a computer in the draft. Each request is tried only once, and only while it is recent.
 */
export function startSendingAskedDrafts<Model>({
  apply,
  deviceId,
  dropChat,
  findModel,
  keepTold,
  now = Date.now,
  pause = (ms) => wait(ms, undefined, { ref: false }),
  readFolder = readArrivals,
  requests = requestsHere(),
  send,
  startChat,
  tellUnsent,
  watch,
}: AskedDrafts<Model>): () => void {
  const inFlight = new Set<string>()
  let asked: readonly Draft[] = []
  const draftOf = (id: string) => asked.find((draft) => draft.id === id)

  /** Waits until all of a draft is here. Returns nothing if it need not be sent any more. */
  async function whenComplete(id: string, seenAt: number): Promise<Draft | undefined> {
    const begun = now()
    let still = { since: begun, state: '' }
    for (let draft = draftOf(id); draft; draft = draftOf(id)) {
      const { isArriving, state } = draft.folder === undefined ? NOTHING : await readFolder(draft.folder)
      const next = JSON.stringify([draft.updatedAt, draft.words, state])
      if (next !== still.state) still = { since: now(), state: next }
      const isHere = now() - still.since >= STILL_MS && (!isArriving || now() - begun >= ARRIVE_WITHIN_MS)
      // Its words or its only file may be still to come.
      const isEmpty = !draft.words.trim() && !state
      if ((isHere && !isEmpty) || !isFresh(seenAt)) return draft
      await pause(LOOK_EVERY_MS)
    }
    return undefined
  }
  // A time in the future means that the clock was set back.
  const isFresh = (seenAt: number) => Math.abs(now() - seenAt) < SEND_FRESH_MS

  async function carryOut({ id, ...first }: Draft) {
    const withoutAsk: DraftOp = { type: 'update', id, set: {}, unset: ['sendOn'] }
    const seenAt = await requests.seen({ id, ...first }, now())
    // A sync service has brought back a draft that was already sent.
    if (seenAt === undefined) return apply([withoutAsk])
    const draft = await whenComplete(id, seenAt)
    if (!draft) return
    await requests.done(draft, now())
    const { inFolder = [], projectId, words } = draft
    if (!words.trim() && !inFolder.length) return apply([withoutAsk])
    let { chatId } = draft
    let isClaimed = false
    try {
      if (!isFresh(seenAt)) throw new PlainError('This computer couldn’t send it in time.')
      const model = await findModel(chatId)
      chatId ??= await startChat(words)
      await apply([{ type: 'claim', at: now(), chatId, id, words }])
      isClaimed = true
      await send({ chatId, draftId: id, words, ...(!draft.chatId && projectId !== undefined && { projectId }) }, model)
    } catch (error) {
      logger.warn(`Could not send the draft ${id} as asked`, error)
      tellUnsent(draft, reasonOf(error))
      if (chatId && !draft.chatId) await dropChat(chatId).catch(capture)
      return apply([...(isClaimed ? [{ type: 'release', id } as const] : []), withoutAsk])
    }
    await apply([{ type: 'sent', id }])
  }

  const stop = watch(({ areAllHere, drafts }) => {
    if (areAllHere) keepTold(drafts)
    asked = drafts.filter((draft) => draft.sendOn === deviceId && !draft.sendingTo)
    for (const draft of asked) {
      if (inFlight.has(draft.id)) continue
      inFlight.add(draft.id)
      // Start only after everybody has been told of this snapshot.
      void Promise.resolve()
        .then(() => carryOut(draft))
        .catch(capture)
        .finally(() => inFlight.delete(draft.id))
    }
  })
  return () => {
    stop()
    asked = []
  }
}

/** Returns the sentence that tells the person about a failure. Errors with a type were written for people, unless the system wrote them. */
function reasonOf(error: unknown): string {
  const isPlain = error instanceof PlainError || (error instanceof Error && 'type' in error && !/^E[A-Z]+: /.test(error.message))
  return isPlain ? error.message.replace(/[^.!?]$/, '$&.') : 'Something went wrong.'
}

const NOTHING: Arrivals = { isArriving: false, state: '' }

type Request = Pick<Draft, 'id' | 'updatedAt'>
type Requests = {
  /** Returns when this computer first saw a request, or nothing if it was tried before. */
  seen: (request: Request, now: number) => Promise<number | undefined>
  /** Records that a request is being tried. */
  done: (request: Request, now: number) => Promise<unknown>
}

/** `done` is the version of the draft that was tried last. */
const NotedSchema = z.object({ done: z.number().optional(), seenAt: z.number() })

/** The requests that reached this computer, as noted in its own data. */
function requestsHere(): Requests {
  const file = notedHere('asked-sends.json')
  const noted = (value: unknown) => NotedSchema.safeParse(value).data
  return {
    async seen({ id, updatedAt }, now) {
      let seenAt: number | undefined
      await updateJsonRecord(file, (record) => {
        const before = noted(record[id])
        if (before?.done === updatedAt) return undefined
        seenAt = before && before.done === undefined ? before.seenAt : now
        const old = Object.entries(record).filter(([, value]) => now - (noted(value)?.seenAt ?? 0) > REMEMBER_MS)
        return { ...Object.fromEntries(old.map(([each]) => [each, undefined])), [id]: { seenAt } }
      })
      return seenAt
    },
    done: ({ id, updatedAt }, now) => updateJsonRecord(file, () => ({ [id]: { done: updatedAt, seenAt: now } })),
  }
}
