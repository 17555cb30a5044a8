import path from 'node:path'
import type { DeviceId } from '../ids/device-id.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { CHAT_FOLDER_NAMES, MEMORY_FOLDER_NAME, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from './workspace-layout.ts'

// Folders of the workspace that is open in this process. These functions throw if none is open.

/** The device id under which this process writes its own files in the workspace. */
export const thisDevice = () => getWorkspaceConfig().deviceId as DeviceId

/** The folder of the open workspace's synced stores, and the device id with which to write to them. */
export function currentPlace() {
  return { device: thisDevice(), devicesDir: workspaceLayout(getWorkspaceConfig().rootDir).devicesDir }
}

/** The folder with what agents remember about the person. */
export const memoryFolder = () => path.join(getWorkspaceConfig().rootDir, MEMORY_FOLDER_NAME)

/** The folder with a chat's records. */
export const chatDir = (chatId: string) => path.join(getWorkspaceConfig().chatsDir, folderNameOf(chatId))

/** The folder with the files that the person sent in a chat, given the chat's record folder. */
export const chatAttachmentsDir = (recordFolder: string) => path.join(recordFolder, CHAT_FOLDER_NAMES.attachments)

/** The folder on this computer in which a chat's programs run; it may not exist yet. */
export const workDir = (chatId: string) => path.join(getWorkspaceConfig().workFoldersDir, folderNameOf(chatId))

/** The paths by which a chat's programs know its own temporary folder, if it has one. That folder may not exist yet. */
export const TEMP_NAMES = ['/tmp', '/var/tmp'] as const
export const chatTempDir = (chatId: string) => path.join(chatTempsDirIn(getWorkspaceConfig().workspaceMachineDir), folderNameOf(chatId))
export const chatTempsDirIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.chatTemp)

/** The folder where a chat's programs keep their downloads and settings. It may not exist yet. */
export const chatToolsDir = (chatId: string) => path.join(chatToolsDirIn(getWorkspaceConfig().workspaceMachineDir), folderNameOf(chatId))
export const chatToolsDirIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.chatTools)

/** Ids may come from agents and windows, so refuse those that would lead out of the parent folder. */
function folderNameOf(chatId: string) {
  if (chatId === '' || chatId === '.' || chatId === '..' || /[/\\\0]/.test(chatId)) {
    throw new Error(`${JSON.stringify(chatId)} is no chat id`)
  }
  return chatId
}
