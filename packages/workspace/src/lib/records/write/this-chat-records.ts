import { isMainThread } from 'node:worker_threads'
import type { DeviceId } from '../../ids/device-id.ts'
import { chatDir } from '../../files/open-places.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { ChatRecords } from './chat-records.ts'

let installed: ChatRecords | undefined
let made: ChatRecords | undefined

/** The chat records of the running workspace. Nothing before it has started. */
export const writingChatRecords = (): ChatRecords | undefined => installed

/** Call this when the workspace starts, before anything reads or writes chats, and with undefined when it has ended. */
export function installChatRecords(records: ChatRecords | undefined): void {
  installed = records
}

/** This process's chat records. Only available on the main thread, because two writers would ruin the device's files. */
export function chatRecords(): ChatRecords {
  if (installed) return installed
  if (!isMainThread) throw new Error('Chat records are written and read on the main thread')
  const { appVersion, captureException, deviceId, rootDir } = getWorkspaceConfig()
  if (made?.device === deviceId) return made
  made?.dispose().catch((error: unknown) => captureException(error))
  made = new ChatRecords({
    app: appVersion,
    device: deviceId as DeviceId,
    dirOf: chatDir,
    onError: (error) => captureException(error),
    workspaceRoot: rootDir,
  })
  return made
}
