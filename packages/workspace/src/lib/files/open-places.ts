import path from 'node:path'
import type { DeviceId } from '../ids/device-id.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { CHAT_FOLDER_NAMES, MEMORY_FOLDER_NAME, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from './workspace-layout.ts'

// Places of the workspace that this process has open; each throws while none is.

/** The id under which this launch writes its own files into the workspace. */
export const thisDevice = () => getWorkspaceConfig().deviceId as DeviceId

/** Where the synced stores of the open workspace lie, and as which device this launch writes them. */
export function currentPlace() {
  return { device: thisDevice(), devicesDir: workspaceLayout(getWorkspaceConfig().rootDir).devicesDir }
}

/** Where what agents remember of the person lies. */
export const memoryFolder = () => path.join(getWorkspaceConfig().rootDir, MEMORY_FOLDER_NAME)

/** A chat's record folder. */
export const chatDir = (chatId: string) => path.join(getWorkspaceConfig().chatsDir, folderNameOf(chatId))

/** What the person sent in a chat, given the chat's record folder. */
export const chatAttachmentsDir = (recordFolder: string) => path.join(recordFolder, CHAT_FOLDER_NAMES.attachments)

/** The folder on this computer in which a chat's programs run; it may not exist yet. */
export const workDir = (chatId: string) => path.join(getWorkspaceConfig().workFoldersDir, folderNameOf(chatId))

/** A chat's own temporary folder, which all that works for it knows by these names where it has one; it may not exist. */
export const TEMP_NAMES = ['/tmp', '/var/tmp'] as const
export const chatTempDir = (chatId: string) => path.join(chatTempsDirIn(getWorkspaceConfig().workspaceMachineDir), folderNameOf(chatId))
export const chatTempsDirIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.chatTemp)

/** Where a chat's programs keep what they fetch and what they are set to; it may not exist. */
export const chatToolsDir = (chatId: string) => path.join(chatToolsDirIn(getWorkspaceConfig().workspaceMachineDir), folderNameOf(chatId))
export const chatToolsDirIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.chatTools)

/** Ids arrive from agents and windows too: none may name a folder outside the one that holds them all. */
function folderNameOf(chatId: string) {
  if (chatId === '' || chatId === '.' || chatId === '..' || /[/\\\0]/.test(chatId)) {
    throw new Error(`${JSON.stringify(chatId)} is no chat id`)
  }
  return chatId
}
