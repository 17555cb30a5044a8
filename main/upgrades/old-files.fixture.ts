/*
 * Builds a throwaway workspace on disk for tests of the upgrades, and returns helpers that read
 * back what an upgrade did to it. The files are written before the facts are put together, and the
 * facts that a caller passes win over the defaults. Call it while a test runs, because it
 * registers the cleanup with that test.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { onTestFinished } from 'vitest'
import type { UpgradeFacts } from './facts.ts'

/** Creates a workspace with these files, by path, and the facts for an upgrade. The Trash is a folder next to it. */
export function oldFiles(files: Record<string, string | object>, facts: Partial<UpgradeFacts> = {}) {
  // On macOS the temporary folder is reached through a symbolic link. Resolving it first keeps
  // these paths equal to ones that an upgrade has resolved.
  const base = realpathSync(mkdtempSync(path.join(tmpdir(), 'old-files-')))
  onTestFinished(() => rmSync(base, { recursive: true, force: true }))
  const [rootDir, machineDir, trashed] = ['w', 'machine', 'trash'].map((name) => path.join(base, name))
  for (const folder of [workspaceLayout(rootDir).dataDir, machineDir, trashed]) mkdirSync(folder, { recursive: true })
  const at = (name: string) => path.join(rootDir, name)
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(at(name)), { recursive: true })
    writeFileSync(at(name), typeof content === 'string' ? content : JSON.stringify(content))
  }
  // `takesRights` follows `isTrusted`: passing `{ isTrusted: false }` makes both false, unless
  // `takesRights` is passed too, since the spread comes last.
  const given: UpgradeFacts = {
    appVersion: '3.0.0',
    deviceId: newDeviceId(),
    filesDir: at('Files'),
    inAppData: false,
    isFirstTimeHere: false,
    isTrusted: true,
    takesRights: facts.isTrusted ?? true,
    machineDir,
    noteMoves: () => {},
    old: { isFirstLook: true, includes: () => true },
    // Fixed, so that results don't depend on when the tests run. Months count from 0.
    now: () => Date.UTC(2026, 0, 5),
    rewriteStoredPaths: () => [],
    rootDir,
    trash: async (place) => rmSync(place, { recursive: true }),
    workFoldersDir: path.join(base, 'work'),
    ...facts,
  }
  // Reads the file anew at each call, and returns undefined as long as nothing has written it.
  const permissions = () => {
    const file = path.join(machineDir, 'permissions.json')
    return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>) : undefined
  }
  return {
    at,
    given,
    permissions,
    /** The text of every file in the workspace, except for the stores' own. */
    texts: () =>
      Object.fromEntries(
        readdirSync(rootDir, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile())
          .map(({ name, parentPath }) => path.relative(rootDir, path.join(parentPath, name)))
          .filter((name) => !name.startsWith('.tesselwick/devices/'))
          .map((name) => [name, readFileSync(at(name), 'utf8')]),
      ),
  }
}
