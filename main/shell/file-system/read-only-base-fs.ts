/*
 * Passes reads on to a given disk and refuses writes with EROFS. Reads of content, entries and
 * links go through one wrapper, which asks `onMissing` about a failure and may turn it into
 * EACCES. Writes end in one shared refusal, which tells `onWrite` the path and never touches the
 * disk. Nothing is remembered between calls, so they can come in any order.
 */
import type { IFileSystem } from 'just-bash'
import type { ShellFileSystem } from '../contracts.ts'
import { fileError } from './file-error.ts'

type ReadOnlyBase = {
  disk: ShellFileSystem
  /** Called for a path that couldn't be read. Returns whether it was refused rather than missing. */
  onMissing?: (path: string) => 'refused' | undefined | void
  /** Called for each write before it is refused. */
  onWrite?: (path: string) => void
}

type Read<Name extends 'lstat' | 'stat' | 'readdir' | 'readFile' | 'readFileBuffer' | 'readlink' | 'realpath'> = IFileSystem[Name]

/** The file system below all mounts of a shell. It can be read but never written. */
export class ReadOnlyBaseFs implements ShellFileSystem {
  readonly #base: ShellFileSystem
  readonly #given: ReadOnlyBase
  /** Present only if the disk reports entry types. Without them, every folder would be read as a file. */
  readonly readdirWithFileTypes?: NonNullable<ShellFileSystem['readdirWithFileTypes']>

  constructor(given: ReadOnlyBase) {
    this.#given = given
    this.#base = given.disk
    // Bound, because the method is called apart from its object below.
    const listing = this.#base.readdirWithFileTypes?.bind(this.#base)
    if (listing) this.readdirWithFileTypes = (path) => this.#read(path, () => listing(path))
  }

  async #read<Answer>(path: string, read: () => Promise<Answer>): Promise<Answer> {
    try {
      // Awaited here, so that a rejection lands in the catch below instead of passing by it.
      return await read()
    } catch (error) {
      // Asked on a failure of any kind, not only ENOENT. Any answer but 'refused' lets the disk's
      // own error through.
      if (this.#given.onMissing?.(path) === 'refused') throw fileError('EACCES', 'open', path)
      throw error
    }
  }

  lstat: Read<'lstat'> = (path) => this.#read(path, () => this.#base.lstat(path))
  stat: Read<'stat'> = (path) => this.#read(path, () => this.#base.stat(path))
  readdir: Read<'readdir'> = (path) => this.#read(path, () => this.#base.readdir(path))
  readFile: Read<'readFile'> = (path, options) => this.#read(path, () => this.#base.readFile(path, options))
  readFileBuffer: Read<'readFileBuffer'> = (path) => this.#read(path, () => this.#base.readFileBuffer(path))
  readlink: Read<'readlink'> = (path) => this.#read(path, () => this.#base.readlink(path))
  realpath: Read<'realpath'> = (path) => this.#read(path, () => this.#base.realpath(path))

  /**
   * Goes around #read, so merely asking whether something exists doesn't call `onMissing`.
   */
  exists = (path: string) => this.#base.exists(path)
  getAllPaths = () => this.#base.getAllPaths()
  resolvePath = (base: string, path: string) => this.#base.resolvePath(base, path)

  /**
   * Being async, it answers with a rejected promise and doesn't throw at the call.
   */
  async #refuse(operation: string, path: string): Promise<never> {
    this.#given.onWrite?.(path)
    throw fileError('EROFS', operation, path)
  }

  appendFile = (path: string) => this.#refuse('append', path)
  chmod = (path: string) => this.#refuse('chmod', path)
  /**
   * Of two paths, the one to be written is named: cp('/a', '/b') reports '/b'.
   */
  cp = (_from: string, to: string) => this.#refuse('cp', to)
  createExclusive = (path: string) => this.#refuse('open', path)
  link = (_existing: string, newPath: string) => this.#refuse('link', newPath)
  mkdir = (path: string) => this.#refuse('mkdir', path)
  mv = (_from: string, to: string) => this.#refuse('mv', to)
  replaceFile = (path: string) => this.#refuse('write', path)
  rm = (path: string) => this.#refuse('rm', path)
  symlink = (_target: string, linkPath: string) => this.#refuse('symlink', linkPath)
  utimes = (path: string) => this.#refuse('utimes', path)
  writeFile = (path: string) => this.#refuse('write', path)
}
