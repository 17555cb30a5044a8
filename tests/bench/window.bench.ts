// How long a window's calls to the main process take, measured inside an open window.
import { createReadStream, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startDesktop, type Desktop } from '@tesselwick/desktop/index.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { bundleScript } from '../../build/classic-scripts.ts'
import { setDesktop } from '../../main/app/desktop.ts'
import { connect } from '../../main/app/rpc/connect.ts'
import { builtInterface } from '../../main/app/launch/own-files.ts'
import { runProgram } from '../../main/base/run-program.ts'
import { measure } from './measure.ts'

const FILE_BYTES = 200 * 1024 * 1024
const IDLE_MS = 3000
const folder = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))

/** Opens a window with these files as its interface. */
async function open(name: string, files: Record<string, string>) {
  const interfaceFolder = path.join(folder, name)
  mkdirSync(interfaceFolder)
  for (const [file, text] of Object.entries(files)) writeFileSync(path.join(interfaceFolder, file), text)
  const desktop = await startDesktop({
    appName: 'Bench',
    profileFolder: path.join(folder, `${name}-profile`),
    interfaceFolder,
    logger: silentLogger,
    run: runProgram,
    headless: true,
  })
  // The page first opens the port for procedures, and then one that only echoes.
  let ports = 0
  desktop.bridge.onPort((window, port) => {
    if (++ports === 1) connect(window, port)
    else port.addEventListener('message', ({ data }) => port.send(data as string))
  })
  const window = await desktop.windows.open({ bootValues: {} })
  await new Promise<void>((resolve) => window.on('ready', resolve))
  return { desktop, window }
}

const script = await bundleScript(path.join(import.meta.dirname, 'window-page.ts'))
const head = '<!doctype html><html><head><title>Bench</title></head><body><p>Bench</p>'
const { desktop, window } = await open('page', { 'index.html': `${head}<script src="/bench.js"></script>`, 'bench.js': script })
setDesktop(desktop)
const inPage = async (call: string) => Number(await window.run(call))

await measure({ name: 'a procedure’s round trip', ours: () => inPage('timeCall()'), floor: () => inPage('timeEcho()'), atMost: 2 })

const file = path.join(folder, 'large')
writeFileSync(file, Buffer.alloc(FILE_BYTES, 7))
const read = (start: number, end: number) => createReadStream(file, { start, end: end - 1, highWaterMark: 1024 * 1024 })
desktop.origin.handle('bench', () => ({ size: FILE_BYTES, read }))
await measure({
  name: 'a file of 200 MB in the window',
  runs: 5,
  ours: () => inPage(`timeFile(${JSON.stringify(desktop.origin.addressOf('bench', 'large'))})`),
  async floor() {
    for await (const _piece of read(0, FILE_BYTES));
  },
})

const app = await startDesktop({
  appName: 'Tesselwick',
  profileFolder: path.join(folder, 'app-profile'),
  ...builtInterface(),
  logger: silentLogger,
  run: runProgram,
  headless: true,
})
setDesktop(app)
app.bridge.onPort(connect)
await app.windows.open({ bootValues: { windowType: 'app' } })
const bare = await open('bare', { 'index.html': head })
await wait(IDLE_MS)
/** Processor time that a browser uses while nothing happens, in percent of one core. */
async function idleWork({ health }: Desktop) {
  const used = async () => (await health.processes()).reduce((sum, { cpuSeconds }) => sum + cpuSeconds, 0)
  const before = await used()
  await wait(IDLE_MS)
  return ((await used()) - before) / (IDLE_MS / 100_000)
}
/** The memory of a browser's processes. Shared memory only counts once. */
async function memory({ health }: Desktop) {
  const sizes = (await health.processes()).map(({ pid }) => /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1])
  return sizes.reduce((sum, size) => sum + Number(size) / 1024, 0)
}
await measure({
  name: 'work of an open window at rest',
  unit: '%',
  runs: 3,
  ours: () => idleWork(app),
  floor: () => idleWork(bare.desktop),
})
if (process.platform === 'linux')
  await measure({ name: 'memory of an open window', unit: 'MB', runs: 3, ours: () => memory(app), floor: () => memory(bare.desktop) })

await Promise.all([desktop, app, bare.desktop].map((one) => one.stop()))
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
