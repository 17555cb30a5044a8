import type { ChatId } from '../../ids/folder-name.ts'

/** What a session was told about the computer that it runs on. Paths are written as in the agent's shell. */
export type ToldEnvironment = { computer?: string; home?: string; root?: string; outputFolder?: string }

/** A chat's folders on this computer: its work folder and, if it has one, its record folder. */
export type ChatFolders = { chat: { hostRoot: string }; record?: { hostRoot: string } }

/** What this room needs from the rooms that run agents, in order to find a chat's files. */
export type ChatPathServices = {
  /** The folder to which the chats' own folders were moved. */
  filesFolder: string
  /** Converts a path on disk to the form that the agent's shell uses. `hostPathOf` does the reverse. */
  shellPath: (hostPath: string) => string
  hostPathOf: (shellPath: string) => string
  toldEnvironments: (
    chatId: ChatId,
  ) => Promise<{ told: readonly ToldEnvironment[]; copied?: { chat: string; told: readonly ToldEnvironment[] } }>
  /** Finds an absolute path on disk. Undefined if the permissions of the chat don't allow access to it. */
  absoluteOnDisk: (shellPath: string, chatId: ChatId | undefined) => Promise<string | undefined>
  /** The current place of a file that a task of an earlier build handed over in `output/`. */
  movedOutputOf: (chatId: ChatId, relative: string) => string | undefined
}
