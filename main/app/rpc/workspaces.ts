import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { runProgram } from '../../base/run-program.ts'
import { knownFolders } from '../../permissions/places/known-folders.ts'
import { copiedSignIns } from '../../platform/session/session-store.ts'
import { KeysNotSavableError } from '../../base/keys/key-protector.ts'
import { readLeftBehind } from '../../upgrades/left-behind.ts'
import { APP_NAME } from '../launch/build.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { answerSetupIn } from '../setup/answer-setup-in.ts'
import { isSetupUp, refreshSetupFacts } from '../setup/setup.ts'
import { hasFolderForItself } from '../workspaces/folder-checks/folder-concern.ts'
import { folderSize, hasRoomToMoveSoon } from '../workspaces/folder-checks/free-space.ts'
import { checkFolderPick, checkMoveTarget } from '../workspaces/folder-checks/move-checks.ts'
import { isSamePlace } from '../workspaces/folder-checks/path-key.ts'
import { readWorkspaceIdentity } from '../workspaces/identity.ts'
import { findLostNearby, reachLostFolder, readLostFolder } from '../workspaces/lost-folder.ts'
import { workspaceMachineDirOf } from '../workspaces/machine-folder.ts'
import { problemWith } from '../workspaces/opening/launch-verdict.ts'
import { requestMove, requestUnmoved } from '../workspaces/opening/move.ts'
import { registerWorkspaceFolder, workspacePlaceConcern } from '../workspaces/opening/register-folder.ts'
import { workspaceUpgrades } from '../workspaces/opening/workspace-upgrades.ts'
import { checkPicked, pickFacts, whyNoAnswer } from '../workspaces/placing/pick.ts'
import { placeFirstFolder } from '../workspaces/placing/place.ts'
import { reachWorkspaceRecord } from '../workspaces/placing/reach-record.ts'
import { relaunchWith } from '../workspaces/placing/relaunch-with.ts'
import { getWorkspacePreferences } from '../workspaces/preferences.ts'
import { createWorkspace } from '../workspaces/registry/creating.ts'
import { listWorkspaces, registerStray, whyNotDeletable } from '../workspaces/registry/listing.ts'
import { readRegistry, updateRegistry } from '../workspaces/registry/registry.ts'
import { removeWorkspace } from '../workspaces/remove-workspace.ts'
import { getResolvedWorkspace, getWorkspaceRun, workspaceMachineDir } from '../workspaces/run.ts'

const ofPath = z.object({ path: z.string().min(1) })
const ofPicked = ofPath.extend({ create: z.boolean().default(false) })
/** The person's answer to whether a folder is a known workspace that they moved, or a copy. */
const isMoved = z.boolean().default(false)
const PINNED = { message: 'This instance is pinned to its workspace by TESSELWICK_WORKSPACE', cause: undefined }

const resolved = () => {
  const run = getWorkspaceRun()
  return run.kind === 'unplaced' ? undefined : run.workspace
}

const askKnownFolders = () => knownFolders({ environment: process.env, home: homedir(), platform: process.platform, run: runProgram })

/** Whether a workspace's folder moves as a whole. In one that holds the person's other files, these stay. */
async function isMovedWhole(folder: string) {
  await askKnownFolders()
  return hasFolderForItself(folder, { userDataDir: getUserDataDir() })
}

/** Makes the next launch open this workspace. */
const makeActive = (id: string) => updateRegistry({ userDataDir: getUserDataDir(), change: (registry) => ({ ...registry, active: id }) })

export const workspaces = {
  checkFolder: procedure.input(ofPath).handler(async ({ input }) => {
    return (await whyNoAnswer(input.path)) ?? checkMoveTarget({ ...pickFacts(), target: input.path })
  }),
  checkPick: procedure.input(ofPath).handler(async ({ input: { path: picked } }): Promise<ReturnType<typeof checkFolderPick>> => {
    const verdict = await whyNoAnswer(picked)
    return verdict ? { folder: { contents: 'empty', path: picked, verdict } } : checkFolderPick({ ...pickFacts(), name: APP_NAME, picked })
  }),
  create: procedure
    .input(z.object({ color: z.string(), copySignIns: z.boolean().default(false), name: z.string().trim().min(1) }))
    .handler(({ errors, input: { color, copySignIns, name } }) => {
      const developerMode = getWorkspacePreferences().get('developerMode')
      try {
        const giveSignIns = copySignIns ? copiedSignIns() : undefined
        return createWorkspace({
          color,
          copySignIns: (machineDir) => giveSignIns?.(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.keys)),
          developerMode,
          name,
          userDataDir: getUserDataDir(),
        })
      } catch (error) {
        if (error instanceof KeysNotSavableError) throw errors.UNAUTHORIZED({ message: error.message, cause: error })
        throw error
      }
    }),
  current: procedure.handler(() => {
    const { id, isDefault, path: folder, pinned } = getResolvedWorkspace()
    return { id, identity: readWorkspaceIdentity(folder), isDefault, path: folder, pinned }
  }),
  /** The workspace's folder, whether a move takes all of it, and where a folder picker should start. */
  folder: procedure.handler(async () => {
    const folder = resolved()?.path ?? null
    if (folder === null) return { path: null, isMovedWhole: true, suggested: homedir() }
    return { path: folder, isMovedWhole: await isMovedWhole(folder), suggested: path.dirname(folder) }
  }),
  /** What upgrades and moves couldn't bring over. */
  leftBehind: {
    list: procedure.handler(() => readLeftBehind(workspaceMachineDir()).left),
    /** Restarts the app, because only a launch can bring over more, before anything in the workspace is open. */
    retry: procedure.handler(() => relaunchWith(() => requestUnmoved({ id: getResolvedWorkspace().id, userDataDir: getUserDataDir() }))),
  },
  list: procedure.handler(() => listWorkspaces({ resolved: resolved(), userDataDir: getUserDataDir() })),
  move: procedure.input(ofPicked).handler(async ({ input }) => {
    const { id, path: from } = getResolvedWorkspace()
    const noAnswer = await whyNoAnswer(input.path)
    if (noAnswer) return noAnswer
    const { verdict, unmake } = checkPicked({ makeFirst: input.create, target: input.path })
    if (verdict.kind !== 'movable') {
      unmake()
      return verdict
    }
    const isDataOnly = !(await isMovedWhole(from))
    if (!(await hasRoomToMoveSoon(isDataOnly ? workspaceLayout(from).dataDir : from, input.path))) {
      unmake()
      return { kind: 'refused' as const, reason: 'full' as const }
    }
    const outcome = await relaunchWith(() => {
      requestMove({ id, isDataOnly, to: input.path, userDataDir: getUserDataDir() })
      refreshSetupFacts()
    })
    if (outcome === 'canceled') unmake()
    return { kind: outcome === 'unsupported' ? ('on-next-launch' as const) : outcome }
  }),
  /** The folders that setup suggests for a new workspace. The documents folder has a different name and place on many computers. */
  offered: procedure.handler(async () => {
    const home = homedir()
    const known = await askKnownFolders()
    return { inDocuments: path.join(known?.documents ?? path.join(home, 'Documents'), APP_NAME), inHome: path.join(home, APP_NAME) }
  }),
  /** Opens another workspace folder instead of the current one. */
  open: procedure.input(ofPath.extend({ isMoved })).handler(async ({ errors, input }) => {
    if (resolved()?.pinned) throw errors.UNAUTHORIZED(PINNED)
    const reached = await reachWorkspaceRecord(input.path)
    if (reached.kind === 'lost' || problemWith(input.path)) return { outcome: 'not-a-workspace' as const }
    const userDataDir = getUserDataDir()
    const known = readRegistry(userDataDir).workspaces.find((entry) => entry.path === path.resolve(input.path))
    const concern = workspacePlaceConcern({ dir: input.path, id: known?.id ?? '', userDataDir })
    if (concern?.kind === 'refused') return { outcome: 'refused' as const, reason: concern.reason }
    const { rewriteStoredPaths } = workspaceUpgrades
    const id = registerWorkspaceFolder({ dir: input.path, isMoved: input.isMoved, userDataDir, rewriteStoredPaths })
    if (id === undefined) return { outcome: 'not-a-workspace' as const }
    const outcome = await relaunchWith(() => {
      makeActive(id)
      if (isSetupUp()) answerSetupIn(workspaceMachineDirOf(userDataDir, id))
    })
    return { outcome }
  }),
  /** Gives the workspace its first folder. After "placed", the window reloads. */
  place: procedure.input(ofPicked.extend({ isMoved })).handler(({ errors, input }) => {
    if (getWorkspaceRun().kind === 'started') throw errors.UNAUTHORIZED({ message: 'The workspace has a folder', cause: undefined })
    return placeFirstFolder(input)
  }),
  /** If this launch couldn't open its workspace, tells which one and what can be opened instead. Otherwise null. */
  lost: procedure.handler(readLostFolder),
  /** A folder nearby that may be that workspace, or a copy of it. */
  nearLost: procedure.handler(findLostNearby),
  /** Checks whether that workspace's folder is available again. `place` then opens it. */
  reachLost: procedure.input(z.object({ anyway: z.boolean() }).default({ anyway: false })).handler(({ input }) => reachLostFolder(input)),
  /** Adds a workspace in the app's own folder to the list again. */
  register: procedure.input(ofPath).handler(({ errors, input }) => {
    if (!registerStray({ dir: input.path, resolved: resolved(), userDataDir: getUserDataDir() }))
      throw errors.NOT_FOUND({ message: 'No such workspace', cause: undefined })
  }),
  /** Signs out of the accounts that only this workspace uses, and moves it to the trash. */
  remove: procedure.input(ofPath).handler(async ({ errors, input }) => {
    const listing = listWorkspaces({ resolved: resolved(), userDataDir: getUserDataDir() }).find((each) =>
      isSamePlace(each.path, input.path),
    )
    if (!listing) throw errors.NOT_FOUND({ message: 'No such workspace', cause: undefined })
    const reason = whyNotDeletable(listing, getUserDataDir())
    if (reason !== null) throw errors.UNAUTHORIZED({ message: reason, cause: undefined })
    await removeWorkspace(listing)
  }),
  /** Returns how many chats a folder holds that may be opened. */
  summary: procedure.input(ofPath).handler(async ({ input }) => {
    const names = await readdir(workspaceLayout(input.path).chatsDir).catch(() => [])
    return { chats: names.filter((name) => ChatIdSchema.safeParse(name).success).length }
  }),
  sizes: procedure.handler(async () => {
    const listed = listWorkspaces({ resolved: resolved(), userDataDir: getUserDataDir() })
    return Promise.all(listed.map(async ({ id, path: folder }) => ({ id, bytes: await folderSize(workspaceLayout(folder).dataDir) })))
  }),
  switch: procedure.input(z.object({ id: z.string() })).handler(async ({ errors, input }) => {
    if (resolved()?.pinned) throw errors.UNAUTHORIZED(PINNED)
    if (!readRegistry(getUserDataDir()).workspaces.some(({ id }) => id === input.id))
      throw errors.NOT_FOUND({ message: 'No such workspace', cause: undefined })
    return { outcome: await relaunchWith(() => makeActive(input.id)) }
  }),
}
