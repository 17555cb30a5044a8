import { nameVariants } from '@tesselwick/shared/name-variants.ts'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { CHAT_FOLDER_NAMES } from '../../files/workspace-layout.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { workspaceHostPath } from '../../records/format/workspace-paths.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import type { ChatFolders, ChatPathServices } from './path-services.ts'
import { inThisWorkspace, normalizePath, relativeWithin, underCurrentName, type MovedFolder, type PathHistory } from './path-history.ts'

type Of = { chatId?: ChatId; folders: ChatFolders; history: PathHistory; services: ChatPathServices }

/**
 * Finds a path that a chat mentions on this computer. If no file exists, returns the most likely place. Nothing only if the path can't be
 * placed at all.
 */
export async function storedPathOnDisk(kept: string, of: Of): Promise<string | undefined> {
  const given = kept.trim()
  if (!given) return undefined
  if (given.startsWith('workspace:')) return inWorkspaceOnDisk(given, of)
  const { chatId, services } = of
  const shellPath = services.shellPath(given)
  if (!shellPath.startsWith('/')) return relativeOnDisk(given, of)
  const normal = normalizePath(shellPath)
  const sent = sentInRecords(normal, of)
  if (sent) return sent
  const named = await services.absoluteOnDisk(underCurrentName(normal, of.history.moved), chatId)
  const there = named && spelledOnDisk(named)
  if (there) return there
  // The path may belong to another computer's workspace, or to a place where this workspace used to be.
  const found = inThisWorkspaceOnDisk(normal, of) ?? named
  return found && (spelledOnDisk(found) ?? found)
}

/**
 * Finds a file in the workspace. The person attached it from where it was, so the agent's permissions don't apply here. Callers must check
 * who may read it.
 */
function inWorkspaceOnDisk(given: string, of: Of): string | undefined {
  const place = workspaceHostPath(given, getWorkspaceConfig().rootDir)
  if (place === null) return undefined
  const { hostPathOf, shellPath } = of.services
  const found = spelledOnDisk(place) ?? sentInRecords(shellPath(place), of)
  if (found) return found
  const present = hostPathOf(underCurrentName(shellPath(place), of.history.moved))
  return spelledOnDisk(present) ?? present
}

/** Finds a path from another computer's workspace in this one. */
function inThisWorkspaceOnDisk(given: string, of: Of): string | undefined {
  const here = inThisWorkspace(given, of.history)
  if (here === given) return undefined
  return sentInRecords(here, of) ?? of.services.hostPathOf(underCurrentName(here, of.history.moved))
}

/** Files that the person sent used to be in the chat's work folder. Now they are with its records. */
function sentInRecords(given: string, { chatId, folders, history }: Pick<Of, 'chatId' | 'folders' | 'history'>): string | undefined {
  const { record } = folders
  if (!record || !chatId) return undefined
  const isOwn = ({ chat }: MovedFolder) => chat === chatId
  const rest = history.moved
    ?.filter(isOwn)
    .flatMap(({ from }) => from.flatMap((old) => relativeWithin(`${old}/${CHAT_FOLDER_NAMES.attachments}`, given) ?? []))
    .at(0)
  return rest === undefined ? undefined : spelledOnDisk(path.join(record.hostRoot, CHAT_FOLDER_NAMES.attachments, rest))
}

function relativeOnDisk(given: string, { chatId, folders, services }: Pick<Of, 'chatId' | 'folders' | 'services'>) {
  const relative = path.normalize(given)
  const inWork = resolvePathWithinChatDir({ dir: folders.chat.hostRoot, filePath: relative })
  if (inWork === undefined) return undefined
  const found = spelledOnDisk(inWork)
  if (found) return found
  const steps = relative.split(path.sep)
  const handedOver = chatId && steps[0] === 'output' ? services.movedOutputOf(chatId, steps.join('/')) : undefined
  const placed = handedOver && spelledOnDisk(handedOver)
  if (placed) return placed
  if (steps[0] === CHAT_FOLDER_NAMES.attachments && folders.record) {
    return spelledOnDisk(path.join(folders.record.hostRoot, relative)) ?? inWork
  }
  // The agent's shell also writes paths relative to the workspace's top folder.
  return spelledOnDisk(path.join(getWorkspaceConfig().rootDir, relative)) ?? inWork
}

/** Resolves a path in a folder. Returns nothing if the path leads out of it. */
export function resolvePathWithinChatDir({ dir, filePath }: { dir: string; filePath: string }): string | undefined {
  const relative = path.normalize(filePath)
  const leadsOut = relative === '..' || relative.startsWith(`..${path.sep}`) || path.isAbsolute(relative)
  return leadsOut ? undefined : path.resolve(dir, relative)
}

/** The path with its name as it is written on disk. Undefined if no file exists. */
export const spelledOnDisk = (place: string): string | undefined => [place, ...nameVariants(place)].find((spelled) => existsSync(spelled))
