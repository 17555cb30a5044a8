import { lstatSync, mkdirSync, rmdirSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { copiedSignIns } from '../../platform/session/session-store.ts'
import { KeysNotSavableError } from '../../providers/configurations/key-protector.ts'
import { APP_NAME } from '../launch/build.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { getRelaunch } from '../quit/relaunch.ts'
import {
  checkFolderPick,
  checkMoveTarget,
  checkNewFolderTarget,
  type FolderVerdict,
  type MovedWorkspace,
} from '../workspaces/folder-checks/move-checks.ts'
import { readWorkspaceIdentity } from '../workspaces/identity.ts'
import { requestMove } from '../workspaces/opening/move.ts'
import { registerWorkspaceFolder, workspacePlaceConcern } from '../workspaces/opening/register-folder.ts'
import { reachLostFolder, readLostFolder } from '../workspaces/lost-folder.ts'
import { getWorkspacePreferences } from '../workspaces/preferences.ts'
import { createWorkspace } from '../workspaces/registry/creating.ts'
import { listWorkspaces, registerStray } from '../workspaces/registry/listing.ts'
import { readRegistry, updateRegistry } from '../workspaces/registry/registry.ts'
import { getResolvedWorkspace, getWorkspaceRun } from '../workspaces/run.ts'

const ofPath = z.object({ path: z.string().min(1) })
const PINNED = { message: 'This instance is pinned to its workspace by TESSELWICK_WORKSPACE', cause: undefined }

/** The workspace whose folder a window picks; on a first launch it has none. */
function workspaceToPlace(): MovedWorkspace {
  const run = getWorkspaceRun()
  return run.kind === 'unplaced' ? { id: run.id } : run.workspace
}
const checks = () => ({ userDataDir: getUserDataDir(), workspace: workspaceToPlace() })
const resolved = () => {
  const run = getWorkspaceRun()
  return run.kind === 'unplaced' ? undefined : run.workspace
}

/** Has the next launch open this workspace. */
const makeActive = (id: string) => updateRegistry({ userDataDir: getUserDataDir(), change: (registry) => ({ ...registry, active: id }) })

/** Restarts with the choice made just before; where the app can't restart itself, the next launch follows it. */
async function relaunchWith(beforeRestart: () => void): Promise<'relaunching' | 'canceled' | 'unsupported'> {
  const { canRelaunch, relaunchApp } = getRelaunch()
  if (canRelaunch()) return relaunchApp({ beforeRestart })
  beforeRestart()
  return 'unsupported'
}

/** Judges a picked folder, made first where that is wished. `unmake` takes away what this made, while it is empty. */
function checkPicked({ makeFirst, target }: { makeFirst: boolean; target: string }): { verdict: FolderVerdict; unmake: () => void } {
  const check = { ...checks(), target }
  const isNew = makeFirst && path.isAbsolute(target) && !lstatSync(target, { throwIfNoEntry: false })
  if (!isNew) return { verdict: checkMoveTarget(check), unmake() {} }
  // Nothing is made where the folder would be refused.
  const verdict = checkNewFolderTarget(check)
  if (verdict.kind === 'refused') return { verdict, unmake() {} }
  try {
    mkdirSync(target)
  } catch {
    // The check says why it is not there.
    return { verdict: checkMoveTarget(check), unmake() {} }
  }
  const unmake = () => {
    try {
      rmdirSync(target)
    } catch {
      // Somebody put something into it.
    }
  }
  return { verdict: checkMoveTarget(check), unmake }
}

export const workspaces = {
  checkFolder: procedure.input(ofPath).handler(({ input }) => checkMoveTarget({ ...checks(), target: input.path })),
  checkPick: procedure.input(ofPath).handler(({ input }) => checkFolderPick({ ...checks(), name: APP_NAME, picked: input.path })),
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
  /** The workspace's folder, and where a picker for another one begins. */
  folder: procedure.handler(() => {
    const folder = resolved()?.path ?? null
    return { path: folder, suggested: folder === null ? homedir() : path.dirname(folder) }
  }),
  list: procedure.handler(() => listWorkspaces({ resolved: resolved(), userDataDir: getUserDataDir() })),
  move: procedure.input(ofPath.extend({ create: z.boolean().default(false) })).handler(async ({ input }) => {
    const { id } = getResolvedWorkspace()
    const { verdict, unmake } = checkPicked({ makeFirst: input.create, target: input.path })
    if (verdict.kind !== 'movable') {
      unmake()
      return verdict
    }
    const outcome = await relaunchWith(() => {
      requestMove({ id, to: input.path, userDataDir: getUserDataDir() })
      publisher.publish('setup.updated', null)
    })
    if (outcome === 'canceled') unmake()
    return { kind: outcome === 'unsupported' ? ('on-next-launch' as const) : outcome }
  }),
  offered: procedure.handler(() => ({
    inDocuments: path.join(homedir(), 'Documents', APP_NAME),
    inHome: path.join(homedir(), APP_NAME),
  })),
  /** Opens another folder in place of the running workspace. */
  open: procedure.input(ofPath).handler(async ({ errors, input }) => {
    if (resolved()?.pinned) throw errors.UNAUTHORIZED(PINNED)
    const userDataDir = getUserDataDir()
    const known = readRegistry(userDataDir).workspaces.find((entry) => entry.path === path.resolve(input.path))
    const concern = workspacePlaceConcern({ dir: input.path, id: known?.id ?? '', userDataDir })
    if (concern?.kind === 'refused') return { outcome: 'refused' as const, reason: concern.reason }
    const id = registerWorkspaceFolder({ dir: input.path, userDataDir })
    if (id === undefined) return { outcome: 'not-a-workspace' as const }
    return { outcome: await relaunchWith(() => makeActive(id)) }
  }),
  /** Of a launch whose workspace could not be opened: which it was, and what there is in its place. Null for any other. */
  lost: procedure.handler(readLostFolder),
  /** Tries that workspace's folder again. `switch` then opens it. */
  reachLost: procedure.handler(reachLostFolder),
  /** Puts a workspace of the app's own folder back into the list. */
  register: procedure.input(ofPath).handler(({ errors, input }) => {
    if (!registerStray({ dir: input.path, resolved: resolved(), userDataDir: getUserDataDir() }))
      throw errors.NOT_FOUND({ message: 'No such workspace', cause: undefined })
  }),
  /** How much there is in a folder that may be opened. */
  summary: procedure.input(ofPath).handler(async ({ input }) => {
    const names = await readdir(workspaceLayout(input.path).chatsDir).catch(() => [])
    return { chats: names.filter((name) => ChatIdSchema.safeParse(name).success).length }
  }),
  sizes: procedure.handler(async () => {
    const listed = listWorkspaces({ resolved: resolved(), userDataDir: getUserDataDir() })
    return Promise.all(listed.map(async ({ id, path: folder }) => ({ id, bytes: await bytesIn(workspaceLayout(folder).dataDir) })))
  }),
  switch: procedure.input(z.object({ id: z.string() })).handler(async ({ errors, input }) => {
    if (resolved()?.pinned) throw errors.UNAUTHORIZED(PINNED)
    if (!readRegistry(getUserDataDir()).workspaces.some(({ id }) => id === input.id))
      throw errors.NOT_FOUND({ message: 'No such workspace', cause: undefined })
    return { outcome: await relaunchWith(() => makeActive(input.id)) }
  }),
}

/** Links are counted as themselves, and what cannot be read as nothing. */
async function bytesIn(folder: string): Promise<number> {
  let bytes = 0
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) bytes += await bytesIn(place)
    else if (entry.isFile())
      bytes += await stat(place).then(
        ({ size }) => size,
        () => 0,
      )
  }
  return bytes
}
