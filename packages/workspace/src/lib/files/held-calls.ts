/*
 * Passes calls on to `node:fs` but narrows what they accept: a held path, a judged folder or an
 * open descriptor instead of any string. The narrowing is done by types, so the compiler enforces
 * it and nothing is checked at run time. Callers get their places from `held-folder.ts` first and
 * then use these calls.
 */
import fs, { constants, type Dirent } from 'node:fs'
import promises, { type FileHandle } from 'node:fs/promises'
import type { HeldPath, JudgedFolder } from './held-folder.ts'
import { NO_FOLLOW } from './own-file.ts'

// The calls of `node:fs` for what `held-folder.ts` holds and for open files, under the same names. They take no other paths, so a place can't
// be used by a name that leads elsewhere by now. None of them follows a link.

type Made = { mode?: number }
type Typed = { withFileTypes: true }

/**
 * `Made` has no `recursive`, so each call creates one folder, and its parent must exist.
 */
export const mkdir = async (at: HeldPath, options?: Made): Promise<void> => {
  await promises.mkdir(at, options)
}
export const mkdirSync: (at: HeldPath, options?: Made) => unknown = fs.mkdirSync
/**
 * `at('')` stands for the folder itself, here and in the listings below.
 */
export const chmodFolderSync = (folder: JudgedFolder, mode: number): void => fs.chmodSync(folder.at(''), mode)
export const rmdir: (at: HeldPath) => Promise<void> = promises.rmdir
export const rmdirSync: (at: HeldPath) => void = fs.rmdirSync
export const unlink: (at: HeldPath) => Promise<void> = promises.unlink
/** For folders with their contents, use `removeHeld`. */
export const rmSync: (at: HeldPath, options: { force: true }) => void = fs.rmSync
export const rename: (from: HeldPath, to: HeldPath) => Promise<void> = promises.rename
export const renameSync: (from: HeldPath, to: HeldPath) => void = fs.renameSync
export const link: (existing: HeldPath, at: HeldPath) => Promise<void> = promises.link
export const symlink: (target: string, at: HeldPath) => Promise<void> = promises.symlink
export const symlinkSync: (target: string, at: HeldPath) => void = fs.symlinkSync

/**
 * `NO_FOLLOW` is added to whatever flags the caller gives, so no caller can forget it.
 */
export const open = (at: HeldPath, flags: number, mode?: number): Promise<FileHandle> => promises.open(at, flags | NO_FOLLOW, mode)
export const openSync = (at: HeldPath, flags: number, mode?: number): number => fs.openSync(at, flags | NO_FOLLOW, mode)
export async function writeFile(at: HeldPath, content: string | Uint8Array): Promise<void> {
  // Empties an existing file and writes into it, so a failure midway leaves a part. `await using`
  // closes the handle in that case, too.
  await using handle = await open(at, constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC)
  await handle.writeFile(content)
}
/**
 * Reads on from the descriptor's current position and leaves it open. Closing it is up to the
 * caller.
 */
export const readFileSync: (descriptor: number) => Buffer = fs.readFileSync
export const writeFileSync: (descriptor: number, content: string | Uint8Array) => void = fs.writeFileSync

export function readdirSync(folder: JudgedFolder): string[]
export function readdirSync(folder: JudgedFolder, options: Typed): Dirent[]
export function readdirSync(folder: JudgedFolder, options?: Typed): string[] | Dirent[] {
  // The cast only picks an overload. Without options, Node.js returns plain names.
  return fs.readdirSync(folder.at(''), options as Typed)
}
export function readdir(folder: JudgedFolder): Promise<string[]>
export function readdir(folder: JudgedFolder, options: Typed): Promise<Dirent[]>
export function readdir(folder: JudgedFolder, options?: Typed): Promise<string[] | Dirent[]> {
  return promises.readdir(folder.at(''), options as Typed)
}
