import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { z } from 'zod'
import {
  ANSWER_WITHIN_MS,
  EditorAskSchema,
  type EarlyWords,
  type EditorMessage,
  type TakeAnswer,
} from '../../../../../shared/page-editor/messages.ts'
import type { EditKeeper } from '../../../../lib/live-files/unsaved-edits.ts'
import { createRequests } from '../../../../../shared/page-editor/requests.ts'
import type { DiskQueue } from '../../../../lib/live-files/disk-queue.ts'
import type { TextFiles } from '../../../../lib/live-files/text-files.ts'

/** What an editor last held. */
type Held = { text: string; state: unknown }
type Heard = { generation: number; message: EditorMessage }

export type EditSessionServices = {
  path: string
  queue: DiskQueue
  files: Pick<TextFiles, 'readNewer' | 'write'>
  /** Keeps what the file does not take, also for when the app ends. */
  keeper: Pick<EditKeeper, 'keep' | 'forget' | 'end'>
  /** Loads the page for editing; answers which load it is. */
  load: (held?: Held) => Promise<number>
  stop: (generation: number) => Promise<void>
  tell: (generation: number, message: EditorMessage) => Promise<void>
  /** Hears the editors of the page until the signal. */
  hear: (listener: (heard: Heard) => void, signal: AbortSignal) => void
  onSaved: (version: string) => void
  onSaveFailed: (detail: string) => void
  /** What the person did in the page's place since it was last asked for. */
  takeEarly: () => EarlyWords
  /** Whether any of it is to change the page. */
  hasEarlyWords: () => boolean
  /** The editor has the mouse and the keyboard from now on. */
  onReady: () => void
  /** Another writer's text came in. */
  onTaken: (taken: TakeAnswer) => void
  /** The page can't be edited, or no more. */
  onFailed: (reason: string) => void
}

/** What never reached its file, by path: the next edit begins with it. */
const unwritten = new Map<string, Held>()
const CRASHES_APART_MS = 30_000

export type EditSession = ReturnType<typeof createEditSession>

/** Works with the editor in a page on the page's file. */
export function createEditSession(services: EditSessionServices) {
  const { files, hear, keeper, load, onFailed, onReady, onSaved, onSaveFailed, onTaken, path, queue, stop, takeEarly, tell } = services
  const over = new AbortController()
  const isGoingOn = unwritten.has(path)
  let generation: number | undefined
  let opening = Promise.resolve()
  let crashedAt = 0
  /** What the editor began with, until it says that it is there. */
  let starting: { held: Held | undefined; isReady: PromiseWithResolvers<void> } | undefined
  /** What the editor said before it was known which load it is of. */
  let early: Heard[] = []
  /** Of the text that the editor surely knows. */
  let version = ''
  const requests = createRequests({
    timeoutMs: ANSWER_WITHIN_MS,
    send(message) {
      if (generation === undefined || starting) throw new Error('The page is not open for editing')
      void tell(generation, message).catch(() => {}) // Then no answer comes.
    },
  })

  function open(held?: Held): Promise<void> {
    requests.abandon('The page is loaded anew')
    generation = undefined
    version = ''
    early = []
    starting?.isReady.resolve()
    starting = { held, isReady: Promise.withResolvers<void>() }
    const loaded = load(held).then((next) => {
      generation = next
      for (const heard of early.splice(0)) take(heard)
    })
    opening = loaded.catch(() => {}) // Whoever asked for it hears why.
    return loaded
  }

  /** Runs behind all other work on the file, and fails with it. */
  async function inQueue<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const outcome = Promise.withResolvers<Answer>()
    await queue.run(() => work().then(outcome.resolve, outcome.reject))
    return outcome.promise
  }
  async function answer(asked: z.infer<typeof EditorAskSchema>): Promise<unknown> {
    switch (asked.ask) {
      case 'save': {
        const { baseVersion, state, text } = asked
        unwritten.set(path, { text, state })
        try {
          const written = await inQueue(() => files.write({ path, content: text, baseVersion }))
          version = written.version
          if (written.ok) {
            if (unwritten.get(path)?.text === text) unwritten.delete(path)
            keeper.forget()
            onSaved(written.version)
          }
          return written
        } catch (error) {
          keeper.keep(() => ({ baseVersion, edits: { text, state } satisfies Held }))
          onSaveFailed(messageOf(error))
          throw error
        }
      }
      case 'reload':
        return open({ text: asked.text, state: asked.state })
    }
  }
  function take({ generation: from, message }: Heard) {
    if (message.type === 'failed') return onFailed(message.reason)
    if (generation === undefined) return void early.push({ generation: from, message })
    if (from !== generation) return undefined
    if (message.type === 'ready') {
      starting?.isReady.resolve()
      starting = undefined
      void passOn()
      return void pull()
    }
    if (message.type === 'answer') return requests.settle(message)
    if (message.type === 'typed') return undefined
    if (message.type === 'taken') return tellTaken(message.taken)
    // Its page goes. Where the file does not take it, the next edit begins with it.
    if (message.type === 'keep') return void answer({ ...message, ask: 'save' }).catch(() => {})
    const reply = (more: { result?: unknown; error?: string }) => tell(from, { type: 'answer', id: message.id, ...more }).catch(() => {}) // The page is gone.
    return void Promise.resolve(message.request)
      .then((request) => answer(EditorAskSchema.parse(request)))
      .then(
        (result) => reply({ result }),
        (error: unknown) => reply({ error: messageOf(error) }),
      )
  }

  /** Tells the editor what the person did in its page's place, and gives the page back to them between two of their keys. */
  async function passOn(): Promise<void> {
    try {
      let words = takeEarly()
      do {
        await requests.request({ ask: 'type', words })
        words = takeEarly()
      } while (words.length)
    } catch {
      // Where the page is on its way once more, its next editor takes what comes.
      if (starting) return
    }
    onReady()
  }

  const tellTaken = (taken: TakeAnswer) => {
    if (taken.isChanged || taken.lost !== undefined) onTaken(taken)
  }
  const pull = (): Promise<void> =>
    queue.pull(async () => {
      const newer = generation === undefined || starting ? null : await files.readNewer(path, version)
      if (!newer) return
      const taken = (await requests.request({ ask: 'take', content: newer.content, version: newer.version })) as TakeAnswer
      version = newer.version
      tellTaken(taken)
    })

  return {
    async begin(): Promise<void> {
      hear(take, over.signal)
      try {
        await open(unwritten.get(path))
      } catch (error) {
        if (!over.signal.aborted) onFailed(messageOf(error))
      }
    },
    /** Has the editor take in the file as it is on disk. */
    pull,
    passOn,
    /** Goes on with what an editor held whose window is gone. */
    async takeUp(held: Held): Promise<void> {
      // It began with these very words.
      if (isGoingOn) return
      await opening
      await starting?.isReady.promise
      // What was typed by now is in the file, and comes in again from there.
      await requests.request({ ask: 'saveAgain' })
      unwritten.set(path, held)
      await open(held)
    },
    saveAgain: (): Promise<unknown> => requests.request({ ask: 'saveAgain' }),
    /** The page's process ended: it begins again with what it held, unless that ends it every time. */
    async crashed(): Promise<void> {
      const isAgain = Date.now() - crashedAt < CRASHES_APART_MS
      crashedAt = Date.now()
      if (isAgain) return onFailed('The page keeps crashing.')
      await open(unwritten.get(path)).catch((error: unknown) => onFailed(messageOf(error)))
    },
    /** Saves all, and gives the page back. Answers whether the file has everything. */
    async end(): Promise<boolean> {
      await opening
      // An editor that only begins has nothing to save, unless it goes on from another or words wait for it.
      if (starting && (starting.held || services.hasEarlyWords())) await withinTimeout(starting.isReady.promise, ANSWER_WITHIN_MS)
      const [last, held] = [generation, starting?.held]
      if (held) unwritten.set(path, held)
      try {
        if (last !== undefined && (held || !starting)) await requests.request({ ask: 'finish' })
      } catch {
        if (unwritten.has(path)) return false
      } finally {
        over.abort()
        keeper.end()
      }
      if (last !== undefined) await stop(last)
      return true
    },
  }
}
