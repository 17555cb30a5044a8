import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { takeTurn } from './take-turn.mjs'

const root = path.resolve(import.meta.dirname, '..')

/** What is built, and the files and folders whose change asks for a new build. */
const PARTS = [
  { name: 'client', config: 'vite.config.ts', sources: ['src', 'bridge', 'packages'] },
  { name: 'main', config: 'vite.main.config.ts', sources: ['main', 'src/shared', 'packages', 'page-editor'] },
]
const ALWAYS = [
  'package-lock.json',
  'build/classic-scripts.ts',
  'build/imports.ts',
  'build/window-output.ts',
  'build/first-frame.ts',
  'build/quick-start.ts',
  'build/late-parts.ts',
]
/** The bundled main process. */
export const MAIN_FILE = path.join(root, 'dist/main/main.js')

/** How long an earlier build's files stay: an app that runs meanwhile still loads parts of itself from them. */
const KEPT_MS = 24 * 60 * 60 * 1000

/** Builds the window's interface and the main process where a source changed since the last time; answers whether that went well. */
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
  return PARTS.flatMap(({ name, config, sources }) => {
    const mark = path.join(root, 'dist', `.${name}`)
    const state = stateOf([...sources, ...ALWAYS, config])
    return existsSync(mark) && readFileSync(mark, 'utf8') === state ? [] : [{ name, config, mark, state }]
  })
}

async function build(parts: ReturnType<typeof outdatedParts>) {
  if (parts.length) console.log('Building what changed …')
  const went = await Promise.all(
    parts.map(async ({ name, config, mark, state }) => {
      rmSync(mark, { force: true }) // a build that is broken off must not count
      const child = spawn(process.execPath, ['node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn', '--config', config], {
        cwd: root,
        stdio: ['ignore', 'inherit', 'inherit'],
        // Tests run under a name of their own, with which the libraries' slow development builds would be taken.
        env: { ...process.env, NODE_ENV: 'production' },
      })
      const code = await new Promise((resolve) => child.once('exit', resolve).once('error', resolve))
      if (code !== 0) return false
      writeFileSync(mark, state)
      removeOldFiles(path.join(root, 'dist', name))
      return true
    }),
  )
  return went.every(Boolean)
}

function removeOldFiles(folder: string) {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath, entry.name)
    if (entry.isFile() && Date.now() - statSync(file).mtimeMs > KEPT_MS) rmSync(file, { force: true })
  }
}

function stateOf(places: string[]) {
  const hash = createHash('sha256')
  const add = (place: string) => hash.update(place).update(readFileSync(path.join(root, place)))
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
