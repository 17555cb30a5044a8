import { Worker } from 'node:worker_threads'
import { chatAgents } from '../chats/chat-agents.ts'
import { listAllChatIds, sessionOfChat } from '../chats/chat-index.ts'
import { host } from '../host.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'

/** What the thread is asked. Chats without a session are gone, and so are those that are left out of all. */
export type AskedOfSearch = { chats: [chat: ChatId, session: SessionId | undefined][]; isAll?: true } | { number: number; search: string }
export type ToldBySearch = ({ number: number } & FoundChats) | { error: unknown }

/** The chats in which the words were said, each with the line that holds them. Not `isWhole` while some chats are still to be read. */
type FoundChats = { found: ReadonlyMap<ChatId, string>; isWhole: boolean }

/** In the built app, this file is next to the bundled main process. */
const ENTRY = new URL('./search-worker.ts', import.meta.url)
/** The start has the computer to itself for this long, unless somebody searches. */
const START_AFTER_MS = 20_000
/** Many changes come one after the other. */
const GATHERED_MS = 1_000

type Search = { find: (words: string) => Promise<FoundChats>; stop: () => void }
let current: Search | undefined

const NOTHING: FoundChats = { found: new Map(), isWhole: true }

/** Finds chats by what was said in them. */
export const searchChats = (words: string): Promise<FoundChats> | FoundChats => current?.find(words) ?? NOTHING

/** Keeps what was said searchable, in a thread of its own. Returns a function that ends it. */
export function startChatSearch({ startAfterMs = START_AFTER_MS } = {}): () => void {
  const search = createSearch(startAfterMs)
  current = search
  return () => {
    search.stop()
    if (current === search) current = undefined
  }
}

function createSearch(startAfterMs: number): Search {
  const changed = new Set<ChatId>()
  const waiting = new Map<number, (found: FoundChats) => void>()
  let worker: Worker | undefined
  let searches = 0
  let gathering: NodeJS.Timeout | undefined
  const ask = (asked: AskedOfSearch) => worker?.postMessage(asked)
  const lose = () => {
    worker = undefined
    for (const resolve of waiting.values()) resolve(NOTHING)
    waiting.clear()
  }

  function start(): Worker {
    clearTimeout(starting)
    const { appVersion, chatsDir, deviceId, rootDir, workFoldersDir, workspaceDbFile, workspaceMachineDir } = getWorkspaceConfig()
    const workerData = { appVersion, chatsDir, deviceId, rootDir, workFoldersDir, workspaceDbFile, workspaceMachineDir }
    const thread = new Worker(ENTRY, { name: 'chat-search', workerData })
      .on('message', (told: ToldBySearch) => {
        if ('error' in told) return host.captureException(told.error)
        waiting.get(told.number)?.(told)
        waiting.delete(told.number)
      })
      .on('error', (error) => {
        host.captureException(error)
        lose()
      })
    thread.unref()
    void listAllChatIds().then((ids) => {
      // The newest are looked for most.
      const chats = ids.toSorted().toReversed().map(withSession)
      ask({ chats, isAll: true })
    })
    return thread
  }
  const starting = setTimeout(() => (worker ??= start()), startAfterMs).unref()

  function tellChanged() {
    gathering = undefined
    // Chats at work follow when their turn ends.
    const ready = Array.from(changed).filter((chat) => !chatAgents().isWorking(chat))
    for (const chat of ready) changed.delete(chat)
    if (ready.length) ask({ chats: ready.map(withSession) })
  }
  const unsubscribe = host.publisher.subscribe('record.changed', ({ id, kind, live }) => {
    if (live || (kind !== 'session' && kind !== 'agent')) return
    if (kind === 'session') changed.add(id)
    if (changed.size) gathering ??= setTimeout(tellChanged, GATHERED_MS).unref()
  })
  return {
    find(search) {
      worker ??= start()
      const number = ++searches
      return new Promise((resolve) => {
        waiting.set(number, resolve)
        ask({ number, search })
      })
    },
    stop() {
      clearTimeout(starting)
      clearTimeout(gathering)
      unsubscribe()
      void worker?.terminate()
      lose()
    },
  }
}

const withSession = (chat: ChatId): [ChatId, SessionId | undefined] => [chat, sessionOfChat(chat)]
