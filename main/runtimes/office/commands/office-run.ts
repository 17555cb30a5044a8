import { createHash, randomUUID } from 'node:crypto'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { removeTree } from '../../../base/files/remove-tree.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { officeUnavailable } from '../ensure-office.ts'
import { isMadeHere, noteMade, type MadeFile } from '../made-files.ts'
import type { OfficeInstall } from '../office-install.ts'
import { runSoffice, withoutStartNoise } from '../run-soffice.ts'
import type { ShellCommandContext } from '../../../shell/contracts.ts'
import { resolveCommandContext } from '../../../shell/launch/command-context.ts'
import { withRoute } from '../../../shell/launch/program-route.ts'
import { execShim } from '../../../shell/launch/run-native.ts'
import type { FinishedProgram } from '../../../shell/launch/shim-notes.ts'
import { filterShellOutput } from '../../../shell/output/filter-shell-output.ts'
import { pathInSandbox, pathOutOfSandbox } from '../../../shell/paths/sandbox-paths.ts'
import { hostPathOf, shellPath } from '../../../shell/paths/spelling.ts'
import { provideOffice } from './provide-office.ts'
import { UsageError } from './usage.ts'

/** A document that the agent named. Paths are those of the shell unless the name says otherwise. */
export type InputFile = { path: string; hostPath: string; ending: string; stem: string }

export type Conversion = {
  target: string
  /** What it is for, in words. */
  goal: string
  /** The import filter to use. */
  openAs?: string
  /** Shows the values that a workbook holds, without computing them. */
  keepsValues?: boolean
}
export type TakeWritten<Answer> = (folder: string, written: string[]) => Promise<Answer>

type ProgramOutput = { exitCode: number; stdout: string; stderr: string }

/** Facts about this computer: host paths, and the environment of its programs. */
type Host = { cwd: string; env: Record<string, string | undefined>; tempRoot: string }

/** One call of the command: its output, and what all subcommands have in common. */
export class OfficeRun {
  /** What was made and found, and what went wrong. */
  readonly lines: string[] = []
  readonly problems: string[] = []
  /** The command worked, but found a problem in the document. */
  failed = false

  readonly #context: ShellCommandContext
  readonly #host: Host

  private constructor(context: ShellCommandContext, host: Host) {
    this.#context = context
    this.#host = host
  }

  static async open(chatId: ChatId, context: ShellCommandContext): Promise<OfficeRun> {
    const { env, hostCwd } = await resolveCommandContext(chatId, context)
    const tempRoot = pathOutOfSandbox(env['TMPDIR'] || hostPathOf('/tmp'))
    return new OfficeRun(context, { cwd: hostCwd, env: { ...getWorkspaceConfig().nodeExecEnv, ...env }, tempRoot })
  }

  get fs(): ShellCommandContext['fs'] {
    return this.#context.fs
  }

  get #tempFolder(): string {
    return shellPath(pathInSandbox(this.#host.tempRoot))
  }

  async input(operand: string | undefined, endings: readonly string[]): Promise<InputFile> {
    if (operand === undefined) throw new UsageError('name a file')
    const file = this.#resolve(operand)
    const { ext, name } = path.posix.parse(file)
    const ending = ext.toLowerCase()
    if (!endings.includes(ending)) throw new UsageError(`${operand}: takes ${endings.toSorted().join(' ')}`)
    if (!(await this.fs.exists(file))) throw new Error(`${operand}: no such file`)
    return { path: file, hostPath: hostPathOf(file), ending, stem: name }
  }

  /** The output folder. It is created if necessary. */
  async outFolder(given: string = this.#context.cwd): Promise<string> {
    const folder = this.#resolve(given)
    await this.fs.mkdir(folder, { recursive: true })
    return folder
  }

  /** The folder for what is made only to look at a document. Each document has its own. */
  lookFolder({ hostPath }: InputFile): string {
    const place = createHash('sha256').update(hostPath).digest('hex').slice(0, 8)
    return path.posix.join(this.#tempFolder, 'office', `${path.basename(hostPath)}-${place}`)
  }

  /**
   * Copies finished files to where they belong. Replaces only those that this command made earlier and nobody has changed since: a document
   * of the same name may be one that was signed or edited.
   */
  async deliver(files: readonly { from: string; to: string }[]): Promise<void> {
    for (const { to } of files) {
      if (!(await this.fs.exists(to)) || isMadeHere(await this.#madeFile(to))) continue
      throw new Error(
        `${this.display(to)} is there already, and it wasn't made by this command or was changed since. Choose another folder with --out, or remove the file first if the person wants it replaced.`,
      )
    }
    const made: MadeFile[] = []
    try {
      for (const { from, to } of files) {
        await this.fs.mkdir(path.posix.dirname(to), { recursive: true })
        await this.fs.cp(from, to)
        made.push(await this.#madeFile(to))
      }
    } finally {
      noteMade(made)
    }
  }

  async #madeFile(file: string): Promise<MadeFile> {
    return { hostPath: hostPathOf(await this.fs.realpath(file)), content: await this.fs.readFileBuffer(file) }
  }

  /** The shortest form of a path that the agent can use. */
  display(file: string): string {
    return hostPathWithin(this.#context.cwd, file, 'linux')?.slice(1) || file
  }

  /**
   * Converts a document with LibreOffice into a new folder, and passes on that folder with the names of the files written. LibreOffice may
   * report success without writing anything. Since the folder is new, only files that are in it were written.
   */
  async convert<Answer>(
    { hostPath }: InputFile,
    { goal, keepsValues, openAs, target }: Conversion,
    take: TakeWritten<Answer>,
  ): Promise<Answer> {
    const office = await this.#office()
    const [ending] = target.split(':')
    const folder = path.posix.join(this.#tempFolder, `office-${randomUUID()}`)
    // Also refuses a temporary folder that is closed to the agent, before the run's profile is created there.
    await this.fs.mkdir(folder)
    try {
      const args = [...(openAs ? [`--infilter=${openAs}`] : []), '--convert-to', target, '--outdir', hostPathOf(folder), hostPath]
      const { cwd, env, tempRoot } = this.#host
      const { signal } = this.#context
      for (let isFirst = true; ; isFirst = false) {
        const { exitCode, stderr, stdout } = await this.#quietly(() =>
          runSoffice(office, args, { cwd, env, keepsValues, tempRoot, signal }),
        )
        signal?.throwIfAborted()
        const written = (await this.fs.readdir(folder)).toSorted()
        if (exitCode === 0 && written.some((name) => name.toLowerCase().endsWith(`.${ending}`))) return await take(folder, written)
        const output = filterShellOutput(withoutStartNoise(stdout + stderr)).trim()
        // LibreOffice reports problems with a document. If it says nothing, it never got to the document, for example on an overloaded
        // computer. Try again.
        if (isFirst && !output) continue
        throw new Error(`LibreOffice could not ${goal} (exit ${exitCode})${output && `:\n${output}`}`)
      }
    } finally {
      // The shell's own file system no longer answers after the command was stopped.
      await removeTree(pathOutOfSandbox(hostPathOf(folder))).catch(() => {}) // What remains is among the agent's temporary files, which are cleaned up.
    }
  }

  /** Runs another program for this command, in the shell's folder and environment. */
  program(file: string, args: readonly string[]): Promise<ProgramOutput> {
    const { cwd, env } = this.#host
    return this.#quietly(() => execShim(file, args, { cwd, env, cancelSignal: this.#context.signal, stdin: 'ignore' }))
  }

  async #office(): Promise<OfficeInstall> {
    const told: string[] = []
    const office = await provideOffice(this.#context.signal, (line) => told.push(line))
    if ('reason' in office) throw new Error(officeUnavailable(office.reason).replace(/^office: /, ''))
    this.lines.push(...told.filter((line) => line.startsWith('Installed ')))
    return office
  }

  /** Captures a program's output for this command, wherever the command's own output goes. */
  async #quietly(run: () => Promise<FinishedProgram>): Promise<ProgramOutput> {
    const { complaints, exitCode = 1, shortMessage, stderr, stdout } = await withRoute({ stdout: 'used', stderr: 'dropped' }, run)
    return { exitCode, stdout: stdout.toString('utf8'), stderr: complaints || stderr || (shortMessage ?? '') }
  }

  #resolve(given: string): string {
    return this.fs.resolvePath(this.#context.cwd, shellPath(given))
  }
}
