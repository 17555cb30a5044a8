/*
 * Sets up one simulated computer for tests: a temporary workspace folder with its own device id,
 * clock, chat records and draft store, driven through the app's modules for chats, projects and
 * apps. The workspace config, the host and the installed chat records belong to the process, so
 * switchTo has to run whenever another computer was in use before. Errors and log lines are
 * gathered in arrays that the test can read. A restart replaces the records and the draft store
 * with new ones over the same folder, while the clock and both arrays carry on.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { listAllChatIds, loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { installWorkspaceHost } from '@tesselwick/workspace/lib/host.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { installChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { vi } from 'vitest'
import type { Draft, DraftOp } from '../../src/shared/drafts.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { createProjectNow, updateProjectNow } from '../projects/projects/change-projects.ts'
import { projectsFolderIn, readProjectsNow } from '../projects/projects/read-projects.ts'
import { appsStore } from '../apps/records/apps-store.ts'
import { writeApp, writeAppGuide } from '../apps/records/write-apps.ts'
import { readAppGuide, listApps } from '../apps/records/read-apps.ts'
import { renameApp } from '../apps/procedures/change-apps.ts'
import { createDraftStore } from './drafts/draft-store.ts'
import { settleInterruptedSends } from './start/interrupted-sends.ts'

/**
 * Messages go to a session within a chat, so both ids are needed. The session also tells whether
 * the chat has really arrived somewhere.
 */
export type Chat = { id: ChatId; session: SessionId }
export type SyncedComputer = Awaited<ReturnType<typeof createSyncedComputer>>

/**
 * A computer with a copy of the workspace, and what a person does there. Only one can be in use at a time, because the process has one open
 * workspace.
 */
export async function createSyncedComputer(name: string) {
  const rootDir = mkdtempSync(path.join(tmpdir(), `${name}-`))
  const { chatsDir, dataDir } = workspaceLayout(rootDir)
  mkdirSync(dataDir, { recursive: true })
  const device = newDeviceId()
  const errors: unknown[] = []
  const logged: string[] = []
  const log = (...given: unknown[]) => void logged.push(given.map(String).join(' '))
  // An object rather than a number, so that a test can change it from outside and the next call of
  // now sees it. It counts milliseconds: 3_600_000 dates everything an hour ahead, and a negative
  // number dates it back.
  const clock = { ahead: 0 }
  const now = () => new Date(Date.now() + clock.ahead)

  const openRecords = () =>
    new ChatRecords({
      app: '2.0.0',
      device,
      dirOf: (id) => path.join(chatsDir, id),
      fsync: false,
      now,
      onError: (error) => errors.push(error),
    })
  const openDrafts = () =>
    createDraftStore({
      rootDir,
      timeZone: 'UTC',
      // Deletes at once. Without force, an item that isn't there makes the promise reject.
      moveToTrash: async (item) => rmSync(item, { recursive: true }),
      onChange: () => {},
      logger: { error: log },
    })
  let records = openRecords()
  let drafts = openDrafts()
  let batches = 0
  // The count lives outside the draft store, so the numbers go on rising after a restart, under
  // the same client name.
  const apply = (...ops: DraftOp[]) => drafts.apply({ client: name, ops, seq: ++batches })

  // Installs the records that are open at the time of the call, so it has to be called again once
  // a restart has replaced them.
  function switchTo() {
    setWorkspaceConfig({ appVersion: '2.0.0', chatsDir, deviceId: device, rootDir } as Partial<WorkspaceConfig> as WorkspaceConfig)
    installWorkspaceHost({ logger: { ...silentLogger, warn: log, error: log }, captureException: (error) => void errors.push(error) })
    installChatRecords(records)
  }

  /** Finishes or takes back what was being sent when the app ended, as each start does. */
  async function settleSends() {
    await loadChatIndex(chatsDir)
    const isSending = () => drafts.snapshot().drafts.some(({ sendingTo }) => sendingTo)
    settleInterruptedSends({
      apply: (ops) => apply(...ops),
      startedAt: Infinity,
      // Tells the state just once, in a microtask, so that the caller has the returned function
      // before it hears anything. There is nothing to unsubscribe from.
      watch: (tell) => (queueMicrotask(() => tell(drafts.snapshot())), () => {}),
    })
    // The settling above isn't awaited, so this waits until no draft is marked as being sent. If
    // one stays marked, waitUntil gives up with an error instead of hanging.
    await vi.waitUntil(() => !isSending(), { interval: 1 })
  }

  // With fromDraft, the message carries the id of the draft it came from, which links the two if
  // sending stops before the draft is marked as sent. The message and its part share one time.
  async function say({ id, session }: Chat, text: string, fromDraft?: string) {
    const createdAt = now()
    const messageId = StoreId.newMessageId()
    const metadata = { id: StoreId.newPartId(), createdAt, messageId, sessionId: session }
    await records.appendMessageWithParts(id, {
      id: messageId,
      role: 'user',
      metadata: { createdAt, sessionId: session, ...(fromDraft && { fromDraft }) },
      parts: [{ type: 'text', text, state: 'done', metadata }],
    })
  }

  /** What the person's file manager shows in the folders of projects, such as conflict copies. */
  const projectFiles = () =>
    existsSync(projectsFolderIn(rootDir))
      ? readdirSync(projectsFolderIn(rootDir), { recursive: true, withFileTypes: true }).flatMap((entry) =>
          entry.isFile() && !entry.name.startsWith('.') ? readFileSync(path.join(entry.parentPath, entry.name), 'utf8') : [],
        )
      : []

  // The computer that was created last is therefore the one in use.
  switchTo()
  await drafts.load()

  return {
    name,
    rootDir,
    errors,
    /** What the app's log says. */
    logged,
    clock,
    switchTo,
    async restart(whileClosed: () => void) {
      // The order matters: the records are closed before whileClosed touches the files, and the
      // new stores open only afterwards, so they meet what it did. Settling comes last, because it
      // needs the loaded drafts and the installed records.
      await records.dispose()
      whileClosed()
      records = openRecords()
      drafts = openDrafts()
      switchTo()
      await drafts.load()
      await settleSends()
    },
    /** Hears of all that has arrived. */
    async lookAround(chats: readonly Chat[]) {
      await (await appsStore()).look()
      readProjectsNow(rootDir)
      await drafts.reconcile()
      for (const { id } of chats) await records.catchUp(id)
    },
    end: () => records.dispose(),

    // Leaves out drafts that are being sent, so nobody writes on them or sends them twice. What
    // shown returns does include them.
    drafts: () => drafts.snapshot().drafts.filter(({ sendingTo }) => !sendingTo),
    async beginDraft(words: string) {
      const at = now().getTime()
      await apply({ type: 'create', draft: { id: StoreId.newTabId(), words, createdAt: at, updatedAt: at } })
    },
    // Sets the whole text, made from the draft as given: "word-0." and "word-4." become "word-0.
    // word-4.". An outdated draft would therefore bring back its old words.
    writeOn: ({ id, words }: Draft, more: string) => apply({ type: 'update', id, set: { words: `${words} ${more}` }, at: now().getTime() }),
    /** Sends a draft as its window does. Stops after some of the three steps, as if the app had ended. */
    async send({ id }: Draft, chat: Chat, words: string, steps = 3) {
      // With one step, the draft is claimed but the chat has no message. With two, the message is
      // there while the draft still counts as being sent. The next restart has to settle both
      // cases.
      await apply({ type: 'claim', id, chatId: chat.id, at: now().getTime(), words })
      if (steps > 1) await say(chat, words, id)
      if (steps > 2) await apply({ type: 'sent', id })
    },

    async beginChat(day: string): Promise<Chat> {
      const chat = { id: ChatIdSchema.parse(day), session: StoreId.newSessionId() }
      await records.startSession(chat.id, { id: chat.session, createdAt: now(), startedAs: 'Plans' })
      return chat
    },
    hasChat: async ({ id, session }: Chat) => (await records.read(id)).chat.sessions.some((each) => each.id === session),
    say,
    /** Writes a record that older versions don't know. */
    visitSite: ({ id, session }: Chat, host: string) => records.sites(id, session, [host]),

    // Retired projects can't be picked for changes, but shown still lists them, so their words
    // count as found.
    projects: () => readProjectsNow(rootDir).filter(({ retired }) => !retired),
    /** Returns false if there already is such a project. */
    makeProject: (project: Parameters<typeof createProjectNow>[0]) => createProjectNow(project).was !== 'in use',
    changeProject: updateProjectNow,

    async apps() {
      await (await appsStore()).look()
      return (await listApps()).apps
    },
    addApp: (slug: string, guide: string) =>
      writeApp({ slug, name: slug, guide, replacesGuide: true, manifest: { type: 'web', url: `https://${slug}.test` } }),
    renameApp,
    // A missing guide counts as empty, so the new one then begins with a space.
    writeOnGuide: async (slug: string, more: string) => writeAppGuide(slug, `${(await readAppGuide(slug)) ?? ''} ${more}`),

    /** All that a person can find. */
    async shown(): Promise<string> {
      await loadChatIndex(chatsDir)
      const chats = await Promise.all((await listAllChatIds()).map((id) => records.read(id)))
      const { apps } = await listApps()
      const guides = await Promise.all(apps.map(({ slug }) => readAppGuide(slug)))
      // The test looks for words in this one string, so they must not contain characters that JSON
      // escapes, such as quotes or line breaks. The files of projects are included, so a word that
      // survives only in a conflict copy is still found.
      return JSON.stringify([
        chats.map(({ chat }) => chat),
        drafts.snapshot().drafts,
        readProjectsNow(rootDir),
        projectFiles(),
        apps,
        guides,
      ])
    },
  }
}
