import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { ShellFileSystem } from '../../shell/contracts.ts'
import { agentBrowserSocketDir } from '../program/places.ts'
import type { RunWords } from './connection.ts'
import type { NamedFile } from './file-operands.ts'
import { refusal } from './refusal.ts'

/**
 * Has the program work on copies of the files that an invocation names. It runs as the person, outside every sandbox: the agent could lead
 * a file's path to any other file once it has been looked at. The shell reads and writes only where the path leads by the rules.
 */
export function onCopies(run: RunWords, files: readonly NamedFile[], fs: ShellFileSystem): RunWords {
  return async (args, given) => {
    const named = files.filter(({ hostPath }) => args.some((word) => word.endsWith(hostPath)))
    if (!named.length) return run(args, given)
    const root = path.join(agentBrowserSocketDir(), 'copies')
    await mkdir(root, { recursive: true, mode: 0o700 })
    const folder = await mkdtemp(`${root}/`)
    try {
      const copies = await Promise.all(named.map((file, index) => copyOf(file, path.join(folder, String(index)), fs)))
      const swapped = args.map((word) => {
        const file = copies.find(({ hostPath }) => word.endsWith(hostPath))
        return file ? word.slice(0, -file.hostPath.length) + file.copy : word
      })
      const { stderr, stdout, ...result } = await run(swapped, given)
      for (const { copy, op, shellPath } of copies) {
        const written = op === 'write' ? await readFile(copy).catch(() => undefined) : undefined
        const refused = written && (await fs.writeFile(shellPath, written).catch((error: Error) => error))
        if (refused) return { exitCode: 1, stdout: '', stderr: refusal(refused.message) }
      }
      const asNamed = (output: string) => copies.reduce((text, { copy, hostPath }) => text.replaceAll(copy, hostPath), output)
      return { ...result, stdout: asNamed(stdout), stderr: asNamed(stderr) }
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }
}

/** It keeps its name, by which the program tells what it is. */
async function copyOf(file: NamedFile, folder: string, fs: ShellFileSystem) {
  const copy = path.join(folder, path.basename(file.hostPath))
  await mkdir(folder)
  // What is not there, the program says.
  if (file.op === 'read' && (await fs.exists(file.shellPath))) await writeFile(copy, await fs.readFileBuffer(file.shellPath))
  return { ...file, copy }
}
