import type { ChatId } from '../../ids/folder-name.ts'

/** The computer that a session was told it runs on; paths as the agent's shell spells them. */
export type ToldEnvironment = { computer?: string; home?: string; root?: string; outputFolder?: string }

/** The folders of a chat on this computer: where it works and, where it has one, its records. */
export type ChatFolders = { chat: { hostRoot: string }; record?: { hostRoot: string } }

/** What placing a chat's paths needs of the rooms that run its agent. */
export type ChatPathServices = {
  /** The folder on this computer into which the chats' own folders were moved. */
  filesFolder: string
  /** A host path as the agent's shell spells it, and back. */
  shellPath: (hostPath: string) => string
  hostPathOf: (shellPath: string) => string
  toldEnvironments: (
    chatId: ChatId,
  ) => Promise<{ told: readonly ToldEnvironment[]; copied?: { chat: string; told: readonly ToldEnvironment[] } }>
  /** Where an absolute path lies that the chat may reach, by its folder rules; nothing for one that it may not. */
  absoluteOnDisk: (shellPath: string, chatId: ChatId | undefined) => Promise<string | undefined>
  /** Where a file lies now that a task of an earlier build handed over under `output/`. */
  movedOutputOf: (chatId: ChatId, relative: string) => string | undefined
}
