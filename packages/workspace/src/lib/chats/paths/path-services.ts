import type { ChatId } from '../../ids/folder-name.ts'

/** What a session was told about the computer that it runs on. Paths are written as in the agent's shell. */
export type ToldEnvironment = { root?: string; outputFolder?: string }

/** A chat's folders on this computer: its work folder and, if it has one, its record folder. */
export type ChatFolders = { chat: { hostRoot: string }; record?: { hostRoot: string } }

/** What lies at a place, under the name that it has on disk. "unknown" if the disk didn't answer in time. */
export type OnDisk = { at: string; is: 'file' | 'folder' | 'unknown' }

/** What this room needs from the rooms that run agents, in order to find a chat's files. */
export type ChatPathServices = {
  /** The folder to which the chats' own folders were moved. */
  filesFolder: string
  /** Converts a path on disk to the form that the agent's shell uses. `hostPathOf` does the reverse. */
  shellPath: (hostPath: string) => string
  hostPathOf: (shellPath: string) => string
  /** Looks for a file or folder, also under other spellings of its name. Never waits long for a disk that doesn't answer. */
  find: (hostPath: string) => Promise<OnDisk | undefined>
  /** Where things went that used to lie at a place, the latest first. Only ask about a place at which `find` found nothing. */
  placesAfter: (hostPath: string) => readonly string[]
  toldEnvironments: (chatId: ChatId) => Promise<{
    told: readonly ToldEnvironment[]
    copied?: { chat: string; originals?: readonly string[]; told: readonly ToldEnvironment[] }
  }>
  /** The place that an absolute path means, and whether the chat may not open it. That doesn't depend on what lies there. */
  absoluteOnDisk: (shellPath: string, chatId: ChatId | undefined) => Promise<{ at: string; isClosed: boolean }>
  /** The current place of a file that a task of an earlier build handed over in `output/`. */
  movedOutputOf: (chatId: ChatId, relative: string) => string | undefined
}
