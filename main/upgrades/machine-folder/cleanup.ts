import { rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists, isDirectorySync, moveIfMissingTarget, readEntries } from '../entries.ts'
import {
  BROWSER_DOWNLOADS_DIR_NAME,
  DEAD_DATA_FILES,
  INSTALL_SCRIPT_NAME,
  LEGACY_CHATGPT_PLAN_FILES,
  LEGACY_CLAUDE_ACCOUNT_DIR_NAME,
  LEGACY_ROOT_SETTINGS,
} from '../old-names.ts'
import { putAside } from '../replaced.ts'
import { areMachineSettingsTaken } from '../settings/machine-settings.ts'

export type CleanupPlace = {
  machineDir: string
  userDataDir: string
  workspacePath: string
  isDefault: boolean
  /** Whether the workspace has imported the settings that version 1 kept at the top of the user-data folder. */
  hasRootSettings: boolean
}

/** An update's script starts within moments of being written, so one this old is no longer needed. */
const STALE_AFTER_MS = 60 * 60_000

/** The cleanup steps for this computer's part of a workspace, run in order at every opening. */
export const steps = (where: CleanupPlace): { label: string; run: (done: string[]) => void }[] => [
  {
    label: "take in the Claude sign-in kept at the top of this computer's data",
    run(done) {
      const [from, to] = [where.userDataDir, where.machineDir].map((folder) => path.join(folder, LEGACY_CLAUDE_ACCOUNT_DIR_NAME))
      if (where.isDefault && moveIfMissingTarget(from, to)) done.push(`moved ${from} to ${to}`)
    },
  },
  {
    label: "remove the browser's own downloads folder",
    run(done) {
      const folder = path.join(where.machineDir, WORKSPACE_MACHINE_ENTRIES.browser, BROWSER_DOWNLOADS_DIR_NAME)
      if (!isDirectorySync(folder)) return
      // Anything else in the folder was downloaded by the person.
      if (!readEntries(folder).every(isFileManagerRecord))
        return void done.push(`moved ${folder} to ${putAside(folder, replacedEntriesFolder(where.machineDir))}`)
      rmSync(folder, { recursive: true })
      done.push(`removed ${folder}`)
    },
  },
  { label: 'remove the files no build reads any more', run: (done) => removeDeadFiles(where, done) },
]

/** Returns the subfolder of the machine folder for entries that had to be replaced. */
export const replacedEntriesFolder = (machineDir: string): string => path.join(machineDir, 'replaced')

function removeDeadFiles({ hasRootSettings, machineDir, userDataDir, workspacePath }: CleanupPlace, done: string[]): void {
  const { dataDir } = workspaceLayout(workspacePath)
  const scripts = readEntries(userDataDir).filter((name) => INSTALL_SCRIPT_NAME.test(name) && isStale(path.join(userDataDir, name)))
  const dead = [
    ...LEGACY_CHATGPT_PLAN_FILES.flatMap((name) => [
      path.join(userDataDir, name),
      path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.keys, name),
    ]),
    ...DEAD_DATA_FILES.map((name) => path.join(dataDir, name)),
    ...(hasRootSettings && areMachineSettingsTaken(userDataDir) ? LEGACY_ROOT_SETTINGS : []).map((name) => path.join(userDataDir, name)),
    ...scripts.map((name) => path.join(userDataDir, name)),
  ].filter(entryExists)
  for (const file of dead) rmSync(file, { recursive: true, force: true })
  if (dead.length) done.push(`removed ${dead.length} file(s) nothing reads`)
}

const isStale = (file: string) => {
  const written = statSync(file, { throwIfNoEntry: false })?.mtimeMs
  return written !== undefined && Date.now() - written > STALE_AFTER_MS
}
