import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { takeTurn } from './take-turn.mjs'

const root = path.resolve(import.meta.dirname, '..')

/** What is built, and the files and folders that each build depends on. */
const PARTS = [
  { name: 'client', config: 'vite.config.ts', sources: ['src', 'bridge', 'packages'] },
  { name: 'main', config: 'vite.main.config.ts', sources: ['main', 'src/shared', 'packages', 'page-editor'] },
]
const ALWAYS = [
  'package-lock.json',
  'build/classic-scripts.ts',
  'build/imports.ts',
  'build/window-output.ts',
  'build/corrected-libraries.ts',
  'build/first-frame.ts',
  'build/quick-start.ts',
  'build/start-files.ts',
  'build/late-parts.ts',
  'build/named-page.ts',
  'build/started-modules.ts',
]
/** The bundled main process. */
export const MAIN_FILE = path.join(root, 'dist/main/main.js')

/** Builds the window's interface and the main process if a source has changed since the last build. Returns whether that succeeded. */
export async function buildApp(): Promise<boolean> {
  if (!outdatedParts().length) return true
  const giveBack = takeTurn(path.join(root, 'dist'))
  try {
    return await build(outdatedParts())
  } finally {
    giveBack()
  }
}

function outdatedParts() {
  const { hashOf, keep } = knownSources()
  const outdated = PARTS.flatMap(({ name, config, sources }) => {
    const mark = path.join(root, 'dist', `.${name}`)
    const state = stateOf([...sources, ...ALWAYS, config], hashOf)
    return existsSync(mark) && readFileSync(mark, 'utf8') === state ? [] : [{ name, config, mark, state }]
  })
  keep()
  return outdated
}

/** The modification time of this file is when the newest build began. */
const beganOf = (name: string) => path.join(root, 'dist', `.${name}-began`)

/** The files of the newest build, from the project's root, without those kept from earlier builds. */
export const builtFiles = (): string[] =>
  PARTS.flatMap(({ name }) => {
    const began = statSync(beganOf(name)).mtimeMs
    return readdirSync(path.join(root, 'dist', name), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => path.relative(root, path.join(entry.parentPath, entry.name)))
      .filter((file) => statSync(path.join(root, file)).mtimeMs >= began)
  })

async function build(parts: ReturnType<typeof outdatedParts>) {
  if (parts.length) console.log('Building what changed …')
  const went = await Promise.all(
    parts.map(async ({ name, config, mark, state }) => {
      rmSync(mark, { force: true }) // An interrupted build must not count as done.
      writeFileSync(beganOf(name), '')
      const child = spawn(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn', '--config', config], {
        cwd: root,
        stdio: ['ignore', 'inherit', 'inherit'],
        // Tests set their own `NODE_ENV`, which would select the slow development builds of libraries.
        env: { ...process.env, NODE_ENV: 'production' },
      })
      const code = await new Promise((resolve) => child.once('exit', resolve).once('error', resolve))
      if (code !== 0) return false
      writeFileSync(mark, state)
      const { removeOldFiles } = await import('./old-files.ts')
      removeOldFiles(path.join(root, 'dist', name), path.join(root, 'dist/.apps'))
      return true
    }),
  )
  return went.every(Boolean)
}

function stateOf(places: string[], hashOf: (place: string) => string) {
  const hash = createHash('sha256')
  const add = (place: string) => hash.update(`${place}${hashOf(place)}\n`)
  const walk = (folder: string) => {
    for (const entry of readdirSync(path.join(root, folder), { withFileTypes: true }).toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      const place = `${folder}/${entry.name}`
      if (entry.isDirectory()) walk(place)
      else if (!/\.(test|bench|scenes)\.tsx?$/.test(entry.name)) add(place)
    }
  }
  for (const place of places) {
    if (!existsSync(path.join(root, place))) continue
    if (path.extname(place)) add(place)
    else walk(place)
  }
  return hash.digest('hex')
}

/** For each path, the file's size and times, then a hash of its content. Flat, since it is read at each start. */
type KnownSources = Record<string, string>

/** Within this time a file can change twice and keep the same modification time. */
const CLOCK_STEP_MS = 2000

/** What each source held when it was last read. Only sources whose size or times differ since are read again. */
function knownSources() {
  const file = path.join(root, 'dist/.sources')
  const before = readKnown(file)
  const now: KnownSources = {}
  const lately = new Set<string>()
  const hashOf = (place: string) => {
    if (!now[place]) {
      const { ctimeMs, mtimeMs, size } = statSync(path.join(root, place))
      const stamp = `${size} ${mtimeMs} ${ctimeMs} `
      if (Date.now() - Math.max(ctimeMs, mtimeMs) < CLOCK_STEP_MS) lately.add(place)
      const read = () =>
        createHash('sha256')
          .update(readFileSync(path.join(root, place)))
          .digest('base64')
      now[place] = before[place]?.startsWith(stamp) ? before[place] : stamp + read()
    }
    return now[place].slice(now[place].lastIndexOf(' '))
  }
  const keep = () => {
    for (const place of lately) delete now[place]
    if (Object.entries(now).every(([place, known]) => before[place] === known)) return
    const own = `${file}-${process.pid}`
    try {
      writeFileSync(own, JSON.stringify(now))
      renameSync(own, file)
    } catch {
      // The folder doesn't exist yet or belongs to another account: all sources are read again next time.
    }
  }
  return { hashOf, keep }
}

function readKnown(file: string): KnownSources {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as KnownSources
  } catch {
    return {} // Nothing has been built yet.
  }
}
