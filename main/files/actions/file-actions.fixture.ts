import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { removeTree } from '../finder-placing/trees.ts'
import type { FileActionServices } from './services.ts'
import { createActionsIn } from './actions-in.fixture.ts'

export function temporaryFolder(parent = tmpdir()): string {
  const folder = realpathSync(mkdtempSync(path.join(parent, 'files-')))
  onTestFinished(() => {
    // A test may leave folders that can't be changed.
    removeTree({ at: folder })
    emptyTrashOf(folder)
  })
  return folder
}

/** Deletes what came from a folder from the trash of its disk. Tests that run at the same time use that trash too. */
function emptyTrashOf(folder: string) {
  const trash = path.join(path.dirname(folder), `.Trash-${process.getuid?.()}`)
  if (!existsSync(trash)) return
  for (const name of readdirSync(path.join(trash, 'info'))) {
    const record = path.join(trash, 'info', name)
    if (!readFileSync(record, 'utf8').includes(`\nPath=${path.basename(folder)}/`)) continue
    removeTree({ at: path.join(trash, 'files', name.replace(/\.trashinfo$/, '')) })
    rmSync(record)
  }
}

/** Creates files that contain their own names, and folders for names that end in "/". */
export function fillFolder(folder: string, ...names: string[]): (name: string) => string {
  const at = (name: string) => path.join(folder, name)
  for (const name of names) {
    mkdirSync(name.endsWith('/') ? at(name) : path.dirname(at(name)), { recursive: true })
    if (!name.endsWith('/')) writeFileSync(at(name), name)
  }
  return at
}

/** Actions on real files, with their own home folder, trash and record of leftovers. */
export const createTestActions = (own?: Partial<FileActionServices>) => createActionsIn(temporaryFolder(), own)

/** Everything below a folder: the type, permissions and bytes of each entry, and the time of the last change except for folders. */
export function treeOf(folder: string, at = ''): Record<string, string> {
  const tree: Record<string, string> = {}
  for (const name of readdirSync(path.join(folder, at))) {
    const below = path.join(at, name)
    const whole = path.join(folder, below)
    const found = lstatSync(whole, { bigint: true })
    const mode = (found.mode & 0o7777n).toString(8)
    if (found.isDirectory()) Object.assign(tree, { [below]: `folder ${mode}` }, treeOf(folder, below))
    else if (found.isSymbolicLink()) tree[below] = `link ${readlinkSync(whole)} ${found.mtimeNs}`
    else tree[below] = `file ${mode} ${found.mtimeNs} ${found.isFile() ? readFileSync(whole, 'base64') : ''}`
  }
  return tree
}
