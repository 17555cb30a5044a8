/*
 * Lets `removeTree` compete with a Python process that keeps exchanging the folders being removed
 * with links to a folder outside them. The tree, the links and their target share one temporary
 * root. What counts at the end is that the tree is gone while the target still holds its files.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { removeTree } from './remove-tree.ts'

/**
 * Used in the Python text and in the loop below, so both number the pairs 0 to 49 and each swap
 * finds its two names at first.
 */
const FOLDERS = 50
/** Keeps replacing each folder with a link and back, like an agent's program could. */
const SWAPPING = `
import ctypes, sys
swap, (root, links) = ctypes.CDLL(None).renameat2, sys.argv[1:]
pairs = [(f'{root}/{n}'.encode(), f'{links}/{n}'.encode()) for n in range(${FOLDERS})]
print('ready', flush=True)
while True:
    for one, other in pairs: swap(-100, one, -100, other, 2)
`

test.skipIf(process.platform !== 'linux')(
  'a folder is removed without the targets of its links, even if links are added in the meantime',
  async () => {
    const root = mkdtempSync(path.join(tmpdir(), 'remove-'))
    onTestFinished(() => rmSync(root, { force: true, recursive: true }))
    const [given, links, closed] = ['given', 'links', 'closed'].map((name) => path.join(root, name))
    const put = (folder: string) => {
      mkdirSync(folder, { recursive: true })
      for (const name of ['a', 'b', 'c']) writeFileSync(path.join(folder, name), '')
    }
    put(closed)
    mkdirSync(links)
    for (let number = 0; number < FOLDERS; number++) {
      put(path.join(given, String(number)))
      symlinkSync(closed, path.join(links, String(number)))
    }
    const swapping = spawn('python3', ['-c', SWAPPING, given, links], { stdio: ['ignore', 'pipe', 'inherit'] })
    onTestFinished(() => void swapping.kill())
    await once(swapping.stdout, 'data')
    // The links that appear in the folder keep it from being removed at once.
    for (const until = Date.now() + 1000; existsSync(given) && Date.now() < until;) await removeTree(given).catch(() => {})
    swapping.kill()
    // `kill` only sends the signal. Until the exit, one more swap could still happen.
    await once(swapping, 'exit')
    // Nobody interferes now, so errors are no longer swallowed. The second call finds nothing and
    // must simply return.
    await removeTree(given)
    await removeTree(given)
    expect([existsSync(given), readdirSync(closed)]).toEqual([false, ['a', 'b', 'c']])
  },
)
