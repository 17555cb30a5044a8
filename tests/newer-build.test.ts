/*
 * Checks that a running app stays with the code it started with while its project folder is built
 * anew. `copyProject` makes a throwaway project that is already built, and the app starts from its
 * `dist`. Then the sources are changed and built in a separate Node process. Only after that are
 * the helper processes killed and the window reloaded, so that anything loaded again would show
 * the change if it came from the newer build.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { sizedWindow } from './app/chat-app.ts'
import { startApp } from './app/start-app.ts'

const ROOT = path.resolve(import.meta.dirname, '..')
const SOURCES = ['bridge', 'build', 'main', 'packages', 'page-editor', 'src']

/** A copy of the project, already built, with the same installed packages. */
function copyProject(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'project-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  // When the filter refuses a folder, `cpSync` skips everything in it: `dist/package` is left out
  // whole, while `dist/main` is copied.
  const isCopied = (file: string) => !/\.(?:deb|map)$|[\\/]dist[\\/](?:\.apps|\.compiled|\.turn.*|installation|package|uv)$/.test(file)
  for (const name of [...SOURCES, 'dist'])
    cpSync(path.join(ROOT, name), path.join(folder, name), { recursive: true, filter: isCopied, preserveTimestamps: true })
  for (const entry of readdirSync(ROOT, { withFileTypes: true }))
    if (entry.isFile()) cpSync(path.join(ROOT, entry.name), path.join(folder, entry.name))
  // This is a link, so anything written to `resources` would land in the real project.
  symlinkSync(path.join(ROOT, 'resources'), path.join(folder, 'resources'))
  const packages = path.join(folder, 'node_modules')
  mkdirSync(packages)
  // Other packages are only linked. The project's own are copied with their links as written, so
  // that a relative link leads into this copy's folders, where the test changes sources, and not
  // back to `ROOT`.
  for (const name of readdirSync(path.join(ROOT, 'node_modules')))
    if (name === '@tesselwick')
      cpSync(path.join(ROOT, 'node_modules', name), path.join(packages, name), { recursive: true, verbatimSymlinks: true })
    else symlinkSync(path.join(ROOT, 'node_modules', name), path.join(packages, name))
  return folder
}

/** The ids of a process's children whose command has this word. */
const childrenOf = (pid: number, word: string) =>
  spawnSync('pgrep', ['-P', String(pid), '-f', word], { encoding: 'utf8' })
    .stdout.split('\n')
    .filter(Boolean)
    .map(Number)

test('an app that is open while its folder is built anew keeps its own helper programs and its own windows', async () => {
  const project = copyProject()
  const app = await startApp({ mainFile: path.join(project, 'dist/main/main.js'), workspace: { 'Files/plan.md': 'We leave on Monday.' } })
  const window = await sizedWindow(app)
  await window.getByRole('button', { name: 'Files', exact: true }).waitFor()
  // Named after the process id, this is there while the app runs and gone once it has stopped.
  const note = path.join(project, 'dist/.apps', String(app.pid))
  expect(existsSync(note)).toBe(true)

  // In the newer build, each of these breaks an app that takes it for its own.
  for (const file of ['main/files/disk/disk-process.ts', 'main/shell-worker.ts', 'bridge/bridge.ts'])
    writeFileSync(path.join(project, file), `${readFileSync(path.join(project, file), 'utf8')}\nthrow new Error('A newer build')\n`)
  const page = path.join(project, 'src/client/index.html')
  writeFileSync(
    page,
    readFileSync(page, 'utf8').replace('</head>', '<script>document.documentElement.dataset.newer = "true"</script></head>'),
  )
  // Run with `-e`, the relative import resolves against the working directory, which is the copy.
  // The exit status is 0 only if `buildApp` gives a truthy result.
  const build = "const { buildApp } = await import('./build/build-app.ts'); process.exit((await buildApp()) ? 0 : 1)"
  const { status, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', build], { cwd: project, encoding: 'utf8' })
  expect({ status, stderr }).toMatchObject({ status: 0 })

  for (const helper of childrenOf(app.pid, 'disk-process')) process.kill(helper)
  await window.reload()
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  // Matches the end of the item's path within the active tab. Folders end with a slash, as in
  // `Files/`.
  const row = (name: string) => window.locator(`[data-app-tab-active] [data-file-system-item$="${name}"]`)
  await row('Workspace/').dblclick()
  await row('Files/').dblclick()
  await row('plan.md').dblclick()
  await window.getByText('We leave on Monday.').waitFor()
  // The newer page sets this to "true" as it loads, so undefined shows that the reload got the
  // older page.
  expect(await window.evaluate(() => document.documentElement.dataset.newer)).toBe(undefined)
  await app.stop()
  expect(existsSync(note)).toBe(false)
})
