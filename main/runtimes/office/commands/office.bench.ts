// Recalculating twenty workbooks at once, compared with starting LibreOffice by hand for each, with as many at a time.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { measure } from '../../../../tests/bench/measure.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { rulesFor } from '../../../permissions/rules/folder-rules.ts'
import { permissionSettingsOf } from '../../../permissions/settings.ts'
import { findOwnOffice } from '../own-office.ts'
import { MAX_RUNS } from '../run-places.ts'
import { workbookBytes } from '../workbook/workbook.fixture.ts'
import { buildWorkspaceFsLayout } from '../../../shell/paths/layout.ts'
import { createRemoteBash, setBashWorkerFactory } from '../../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../../shell/worker/start-worker.ts'

/**
 * The same names are used in `given`, `work/chat` and `by-hand`, so both ways of recalculating
 * start from the same inputs.
 */
const WORKBOOKS = Array.from({ length: 20 }, (_, index) => `${index}.xlsx`)
const ROWS = 5000

const root = mkdtempSync(path.join(tmpdir(), 'office-bench-'))
const at = (...names: string[]) => path.join(root, ...names)
for (const folder of ['work/chat', 'given', 'by-hand']) mkdirSync(at(folder), { recursive: true })
// Only some settings are given, and the double cast hides that from the type checker. Code that
// reads another setting gets undefined.
setWorkspaceConfig({
  rootDir: at('workspace'),
  chatsDir: at('workspace/.tesselwick/chats'),
  userDataDir: at('data'),
  runtimeDir: at('data/runtime'),
  workspaceMachineDir: at('data/machine'),
  workFoldersDir: at('work'),
  systemSkillsDir: at('skills'),
  // LibreOffice needs the system's own temporary folder.
  tempFolders: ['/tmp'],
  nativeSandbox: true,
} as Partial<WorkspaceConfig> as WorkspaceConfig)
setBashWorkerFactory(startBashWorker)

/**
 * Each row has three formulas without a cached value, so a workbook has 15,000 of them. In row 4,
 * B is 4.8 and C is 1.2 + 2.4 + 3.6 + 4.8 = 12, which makes D "many"; in row 3 the sum is 7.2 and
 * D is "few".
 */
const rows = Array.from({ length: ROWS }, (_, index) => {
  const row = index + 1
  return `<row r="${row}"><c r="A${row}"><v>${row}</v></c><c r="B${row}"><f>A${row}*1.2</f></c><c r="C${row}"><f>SUM(B$1:B${row})</f></c><c r="D${row}"><f>IF(C${row}&gt;9,"many","few")</f></c></row>`
})
for (const name of WORKBOOKS)
  writeFileSync(at('given', name), await workbookBytes({ sheets: { Data: `<sheetData>${rows.join('')}</sheetData>` } }))

const shell = createRemoteBash(
  {
    chatId: 'chat' as ChatId,
    sessionId: 'ses_1' as SessionId,
    layout: buildWorkspaceFsLayout({
      chatHostRoot: at('work/chat'),
      folders: {},
      rules: rulesFor({ settings: permissionSettingsOf({}), home: homedir() }),
    }),
  },
  { mainCommands: [], mainShell: () => Promise.reject(new Error()) },
)

async function recalculate(name: string) {
  // `office recalc` writes into the workbook itself. Without a new copy, the second run would
  // start from a workbook that already holds its values.
  copyFileSync(at('given', name), at('work/chat', name))
  const { exitCode, stderr } = await shell.exec(`office recalc ${name}`)
  if (exitCode !== 0) throw new Error(stderr)
}

/**
 * The runners share `left`. Taking a name is synchronous, so no two runners get the same one. Each
 * runner has its own profile, because LibreOffice locks the profile it runs with.
 */
async function byHand(soffice: string, left: string[], runner: number) {
  const profile = pathToFileURL(at('by-hand', `profile-${runner}`)).href
  for (let name = left.pop(); name !== undefined; name = left.pop()) {
    const options = ['--headless', '--norestore', '--nologo', '--convert-to', 'xlsx', '--outdir', at('by-hand')]
    // `once` also rejects if the process emits an error, for example because the program can't be
    // started.
    await once(spawn(soffice, [`-env:UserInstallation=${profile}`, ...options, at('given', name)], { stdio: 'ignore' }), 'exit')
    if (!existsSync(at('by-hand', name))) throw new Error(`LibreOffice did not write ${name}`)
  }
}

try {
  const office = await findOwnOffice()
  if (!office) throw new Error('This computer has no LibreOffice')
  await measure({
    name: 'recalculating twenty workbooks',
    ours: async () => {
      await Promise.all(WORKBOOKS.map(recalculate))
    },
    floor: async () => {
      // The runners empty this list, so every run needs its own copy.
      const left = [...WORKBOOKS]
      await Promise.all(Array.from({ length: MAX_RUNS }, (_, runner) => byHand(office.soffice, left, runner)))
    },
    runs: 2,
    atMost: 1.5,
  })
} finally {
  rmSync(root, { recursive: true, force: true })
}
// Ends the process even if something, such as the shell's worker, would keep it alive.
process.exit()
