import path from 'node:path'
import { MEMORY_FOLDER_NAME, SKILLS_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { timeBootStep } from '../base/boot-steps.ts'
import { captureFor } from '../base/capture-exception.ts'
import { settleKeyFolderCase } from '../files/key-folder-case.ts'
import { moveMemoryFrontMatterToStore } from '../memories/earlier-memories.ts'
import { PROJECTS_FOLDER_NAME } from '../projects/projects/project.ts'
import { moveAppFoldersToStore, type AppFolders } from './app-folders.ts'
import { convertChatSettingsFiles } from './chat-leftovers/chat-settings.ts'
import { moveChatFoldersToFiles } from './chat-leftovers/chats-folder.ts'
import { nameChatsWithoutKeys } from './chat-names.ts'
import { holdsDatabaseAlone, otherStoreIn } from './chat-records/chat-folder.ts'
import { convertChatRecords } from './chat-records/convert-chat-records.ts'
import { writeDataDirReadme } from './data-folder-guide.ts'
import { convertBetaDrafts } from './drafts/beta-drafts.ts'
import { finishSentDrafts } from './drafts/sent-drafts.ts'
import { moveTopLevelDrafts } from './drafts/top-level-drafts.ts'
import { earlierChats, type EarlierChats } from './earlier-chats.ts'
import { entryExists, readDirs } from './entries.ts'
import type { UpgradeFacts } from './facts.ts'
import { tellSweptLayout } from './layout/log-swept.ts'
import { migrateWorkspaceLayout, type Sweeping } from './layout/sweep.ts'
import { nameChatDatabases } from './layout/tasks/store-names.ts'
import { lookForLinks, type FoundLinks } from './linked-folders.ts'
import {
  APPS_FOLDER_NAME,
  CHAT_DB_FILE_NAME,
  CHATS_FOLDER_NAME,
  PROJECTS_DIR_NAME,
  TOP_LEVEL_DRAFTS_FOLDER_NAME,
  TOPICS_FOLDER_NAME,
} from './old-names.ts'
import { noteOldThings, oldThingsIn } from './old-things.ts'
import { pause } from './pause.ts'
import { moveOutOfDataDir, type FolderMove } from './persons-folders/move-out.ts'
import { convertProjectsToProjectFiles } from './persons-folders/project-files.ts'
import { moveProjectFolders } from './persons-folders/project-folders.ts'
import { moveProjectFrontMatterToStore } from './persons-folders/project-front-matter.ts'
import { moveTopicsToProjects } from './persons-folders/topics.ts'
import { whyLeft, type Left, type UpgradeReport } from './report.ts'
import { tellReport, type Telling } from './tell-report.ts'
import { roomNeeded, type RoomNeeded } from './room-needed.ts'
import { removeUnfinishedWrites } from './unfinished-writes.ts'
import { settleWorkspaceDb } from './workspace-database.ts'

export type Upgrading = Omit<UpgradeFacts, 'old'> & {
  log: Telling['log']
  /** This computer's connections to apps. */
  connections: AppFolders['connections']
  /** How far the workspace's folders have been upgraded. */
  marks: Sweeping['marks']
  /** Keeps chats out of the list whose conversations aren't in records yet. */
  withholdChats: (ids: readonly string[]) => void
  /** Returns why chats of earlier versions have to wait, if there isn't enough room for them and the person doesn't want to make some. */
  settleRoom: (needed: readonly RoomNeeded[]) => Promise<string | undefined>
  /** Tells the person of everything that was left behind. Called once, at the end. */
  keepLeftBehind: (left: readonly Left[]) => void
  /** Called with the number of upgraded chats and their total. */
  onProgress?: (done: number, all: number) => void
}

const capture = captureFor('upgrades')

/**
 * Upgrades what earlier versions left in the workspace, before anything else reads it. Steps run one after another. If a step fails, the
 * next launch tries it again, and the others still run.
 */
export async function upgradeWorkspace(given: Upgrading): Promise<void> {
  const running: Running = { ...given, left: [], old: oldThingsIn(given.rootDir) }
  const wereAllTried = await guarded(running, () => runSteps(running))
  await guarded(running, () => noteOldThings(given.rootDir, running.left, wereAllTried === true && !running.left.some(isOfStep(running))))
  await guarded(running, () => given.keepLeftBehind(running.left))
}

type Running = UpgradeFacts & Upgrading & Telling

/** Whether a whole step failed or has to wait. */
const isOfStep =
  ({ rootDir }: Running) =>
  ({ where }: Left) =>
    where === rootDir

/** Reckons the room that the chats need before anything begins. */
async function whyChatsWait(upgrading: Running, earlier: EarlierChats): Promise<string | undefined> {
  const { inAppData, marks, rootDir, settleRoom } = upgrading
  const needed = await roomNeeded(upgrading, earlier, inAppData ? marks.read() : undefined)
  const reason = needed.length ? await settleRoom(needed) : undefined
  if (reason !== undefined) tellReport(upgrading, 'Chats', { done: [], left: [{ where: rootDir, name: 'Your earlier chats', reason }] })
  return reason
}

/** Returns whether nothing was skipped. */
async function runSteps(upgrading: Running): Promise<boolean> {
  const { deviceId, isTrusted, log, noteMoves, rootDir } = upgrading
  const device = DeviceIdSchema.parse(deviceId)
  const { memoryDir, skillsDir, dataDir } = workspaceLayout(rootDir)
  const told = (label: string, timing: string | undefined, run: () => UpgradeReport | Promise<UpgradeReport>) =>
    guarded(upgrading, async () => tellReport(upgrading, label, await run()), timing)

  // One look at thousands of folders serves all steps.
  let looked: Promise<string[]> | undefined
  const earlier = () => (looked ??= earlierChats(upgrading))
  const whyWaiting = await guarded(upgrading, () => whyChatsWait(upgrading, earlier))
  await told('Chat databases', 'nameChatDatabases', () => nameChatDatabases(upgrading, earlier))
  const links = lookForLinks({ isTrusted, rootDir })
  if (links.areNoneAt(TOPICS_FOLDER_NAME, PROJECTS_FOLDER_NAME))
    await told('Projects', 'moveTopicsToProjects', () => moveTopicsToProjects(upgrading))
  const { onAdopted, onConverted } = progressInHalves(upgrading.onProgress)
  const onTask: typeof onAdopted = (done, all) => {
    // It may become a chat.
    looked = undefined
    onAdopted(done, all)
  }
  const areChatsWaiting = whyWaiting !== undefined
  const isLayoutDone = await upgradeAppDataLayout({ ...upgrading, onProgress: onTask, whyTasksWait: whyWaiting })
  await told('Workspace database', 'workspaceDatabase', () => settleWorkspaceDb(upgrading))
  const areAllConverted = await convertChatDatabases({ ...upgrading, onProgress: onConverted }, { areChatsWaiting, earlier })
  await told('Chat settings', 'convertChatSettings', () => convertChatSettingsFiles(upgrading, earlier))
  await told('Chat names', 'nameChatsWithoutKeys', () => nameChatsWithoutKeys(upgrading))
  if (isLayoutDone)
    await guarded(upgrading, async () => (await settleKeyFolderCase(rootDir)).forEach((line) => log.info(`Folder case: ${line}`)))
  else log.warn('Folder case: left as it is until the layout upgrade has moved every folder')
  // Must also run if everything else has to wait. From the next launch on, the workspace is a known one, and its grants would be taken for
  // the person's.
  if (links.areAny && !isTrusted) {
    tellOfLinks(upgrading, links)
    await moveProjectFolderGrants(upgrading)
    return false
  }
  await moveFolderOut(upgrading, 'Memory', () => moveOutOfDataDir({ from: memoryDir, name: MEMORY_FOLDER_NAME, noteMoves, rootDir }))
  await told('Memory', 'moveMemoryFrontMatterToStore', () => moveMemoryFrontMatter(rootDir, device, !isLayoutDone || !areAllConverted))
  await moveFolderOut(upgrading, 'Skills', () => moveOutOfDataDir({ from: skillsDir, name: SKILLS_FOLDER_NAME, noteMoves, rootDir }))
  const hiddenProjects = path.join(dataDir, PROJECTS_DIR_NAME)
  await moveFolderOut(upgrading, 'Projects', () =>
    moveOutOfDataDir({ from: hiddenProjects, name: PROJECTS_FOLDER_NAME, noteMoves, rootDir }),
  )
  await told('Projects', 'convertProjectFiles', () => convertProjectsToProjectFiles({ device, old: upgrading.old, rootDir }))
  await told('Projects', 'moveProjectFrontMatterToStore', () => moveProjectFrontMatterToStore({ device, rootDir }))
  await moveProjectFolderGrants(upgrading)
  if (links.areNoneAt(APPS_FOLDER_NAME)) await told('Apps', 'moveAppFoldersToStore', () => moveAppFoldersToStore(upgrading))
  if (links.areNoneAt(CHATS_FOLDER_NAME, 'Files')) await guarded(upgrading, () => moveChatFolders(upgrading), 'moveChatFoldersToFiles')
  if (links.areNoneAt(TOP_LEVEL_DRAFTS_FOLDER_NAME)) await told('Drafts', undefined, () => moveTopLevelDrafts(upgrading))
  tellOfLinks(upgrading, links)
  await guarded(upgrading, () => settleDrafts(upgrading), 'settleDrafts')
  // Updates paths for moves that a killed launch had made.
  await guarded(upgrading, () => upgrading.rewriteStoredPaths([]).forEach((line) => log.info(`Stored paths: ${line}`)))
  await guarded(
    upgrading,
    () => {
      if (writeDataDirReadme(rootDir)) log.info('Guide: wrote what the data folder holds into it')
    },
    'writeDataDirReadme',
  )
  return !links.inTheWay.size
}

/** Only logged, because most people with such a link have nothing of an earlier version that would wait for it. */
function tellOfLinks({ log }: Upgrading, { inTheWay }: FoundLinks) {
  if (!inTheWay.size) return
  log.warn(`Left what earlier versions kept as it is, since links could lead it elsewhere: ${Array.from(inTheWay).join(', ')}`)
}

async function moveChatFolders(upgrading: Running): Promise<void> {
  const { deleted, left, moved, returned } = await moveChatFoldersToFiles(upgrading)
  if (moved || deleted || returned)
    upgrading.log.info(
      `Chats folder: moved ${moved} to Files, deleted ${deleted} with only a transcript, put ${returned} sent files and notes back in their chats`,
    )
  tellReport(upgrading, 'Chats folder', { done: [], left })
}

function moveMemoryFrontMatter(rootDir: string, device: DeviceId, hasChatsToCome: boolean): UpgradeReport {
  removeUnfinishedWrites(path.join(rootDir, MEMORY_FOLDER_NAME))
  const { done, left } = moveMemoryFrontMatterToStore(rootDir, device, { hasChatsToCome })
  return { done, left: left.map(({ error, where }) => ({ where, reason: whyLeft(error) })) }
}

/** Moves one hidden folder with the person's files to where they can see it. */
const moveFolderOut = (upgrading: Running, what: 'Memory' | 'Projects' | 'Skills', move: () => FolderMove) =>
  guarded(upgrading, async () => {
    const { done, left, moves } = await timeBootStep(`upgrade.move${what}`, move)
    tellReport(upgrading, what, { done: moves.length ? [...done, ...upgrading.rewriteStoredPaths(moves)] : done, left })
  })

async function settleDrafts(upgrading: Running) {
  tellReport(upgrading, 'Drafts', convertBetaDrafts(upgrading))
  tellReport(upgrading, 'Drafts', await finishSentDrafts(upgrading))
}

const moveProjectFolderGrants = (upgrading: Running) =>
  guarded(upgrading, () => {
    const { moved } = moveProjectFolders(upgrading)
    if (moved)
      upgrading.log.info(`Project folders: moved ${moved} ${moved === 1 ? "project's" : "projects'"} folders onto this computer's settings`)
  })

/** Converts progress for tasks of version 1, which first become chats with a database and then records. Each of these counts as half. */
function progressInHalves(onProgress: Upgrading['onProgress']) {
  let adopted = 0
  const onAdopted = (done: number, all: number) => {
    adopted = done
    onProgress?.(Math.round(done / 2), all)
  }
  const onConverted = (done: number, all: number) => {
    const before = Math.min(adopted, all) / 2
    onProgress?.(Math.round(before + done * (1 - before / all)), all)
  }
  return { onAdopted, onConverted }
}

/** Runs a step. If it throws, reports the error, tells the person, and returns nothing. */
async function guarded<Answer>(
  { left, rootDir }: Running,
  run: () => Answer | Promise<Answer>,
  timing?: string,
): Promise<Answer | undefined> {
  try {
    return await (timing === undefined ? run() : timeBootStep(`upgrade.${timing}`, run))
  } catch (error) {
    capture(error)
    left.push({ where: rootDir, reason: whyLeft(error) })
    return undefined
  }
}

/** Returns whether all of the app's folders are where this version reads them. */
async function upgradeAppDataLayout(upgrading: Running & Pick<Sweeping, 'whyTasksWait'>): Promise<boolean> {
  const { inAppData, log, whyTasksWait } = upgrading
  if (!inAppData) {
    log.info('Workspace layout migration: none for a folder the person picked')
    return true
  }
  const began = performance.now()
  const swept = await guarded(upgrading, () => migrateWorkspaceLayout(upgrading))
  if (swept) {
    // The person is told of all chats without room as one.
    const left = swept.legacyTasks.left.filter(({ reason }) => reason !== whyTasksWait)
    tellSweptLayout(upgrading, { ...swept, legacyTasks: { ...swept.legacyTasks, left } }, performance.now() - began)
  }
  return swept !== undefined && !swept.appFolders.left.length
}

/** Returns whether every chat's conversation is now in records, if it can be read at all. */
async function convertChatDatabases(
  upgrading: Running,
  { areChatsWaiting, earlier }: { areChatsWaiting: boolean; earlier: EarlierChats },
): Promise<boolean> {
  const { onProgress, withholdChats } = upgrading
  const report = areChatsWaiting
    ? undefined
    : await guarded(upgrading, () => convertChatRecords(upgrading, { earlier, onProgress }), 'convertChatDatabases')
  if (report) tellReport(upgrading, 'Chat records', report)
  // Hide these chats: they would appear empty, and after a new message their history could never be restored.
  const waiting = report?.onDatabaseAlone ?? (await guarded(upgrading, () => chatsOnDatabaseAlone(upgrading))) ?? []
  withholdChats(waiting)
  return report !== undefined && !report.areMoreToCome
}

async function chatsOnDatabaseAlone({ deviceId, rootDir }: Upgrading): Promise<string[]> {
  const { chatsDir } = workspaceLayout(rootDir)
  const waiting: string[] = []
  for (const name of readDirs(chatsDir)) {
    await pause()
    const folder = path.join(chatsDir, name)
    try {
      const hasStore = entryExists(path.join(folder, CHAT_DB_FILE_NAME)) || otherStoreIn(folder) !== undefined
      if (hasStore && (await holdsDatabaseAlone(folder, DeviceIdSchema.parse(deviceId)))) waiting.push(name)
    } catch {
      // The folder can't be read, so nobody knows what it contains.
      waiting.push(name)
    }
  }
  return waiting
}
