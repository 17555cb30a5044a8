import path from 'node:path'
import { CHAT_FOLDER_NAMES } from '../../files/workspace-layout.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { workspaceHostPath } from '../../records/format/workspace-paths.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import type { ChatFolders, ChatPathServices, OnDisk } from './path-services.ts'
import { inThisWorkspace, normalizePath, relativeWithin, underCurrentName, type MovedFolder, type PathHistory } from './path-history.ts'

type Of = { chatId?: ChatId; folders: ChatFolders; history: PathHistory; services: ChatPathServices }

/** The most likely place of a path. Without `is`, nothing lies there. */
export type StoredPlace = {
  at: string
  is?: OnDisk['is']
  /** The chat may not open it. */
  isClosed?: boolean
}

/** Finds a path that a chat mentions on this computer. Nothing only if the path can't be placed at all. */
export async function storedPathOnDisk(kept: string, of: Of): Promise<StoredPlace | undefined> {
  const given = kept.trim()
  if (!given) return undefined
  if (given.startsWith('workspace:')) return inWorkspaceOnDisk(given, of)
  const shellPath = of.services.shellPath(given)
  return shellPath.startsWith('/') ? absoluteOnDisk(normalizePath(shellPath), of) : relativeOnDisk(given, of)
}

/** Looks at each place, and then where things went that used to be there. */
export async function foundAmong(
  places: readonly (string | undefined)[],
  { find, placesAfter }: ChatPathServices,
): Promise<OnDisk | undefined> {
  const given = places.filter((place) => place !== undefined)
  const firstOf = async (each: readonly string[]) => {
    for (const place of each) {
      const found = await find(place)
      if (found) return found
    }
    return undefined
  }
  return (await firstOf(given)) ?? firstOf(given.flatMap((place) => placesAfter(place)))
}

/**
 * Finds a file in the workspace. The person attached it from where it was, so the agent's permissions don't apply here. Callers must check
 * who may read it.
 */
async function inWorkspaceOnDisk(given: string, of: Of): Promise<StoredPlace | undefined> {
  const place = workspaceHostPath(given, getWorkspaceConfig().rootDir)
  if (place === null) return undefined
  const { hostPathOf, shellPath } = of.services
  const present = hostPathOf(underCurrentName(shellPath(place), of.history.moved))
  return (await foundAmong([place, sentInRecords(shellPath(place), of), present], of.services)) ?? { at: present }
}

async function absoluteOnDisk(given: string, of: Of): Promise<StoredPlace> {
  const named = await asNamed(given, of)
  if (named.is) return named
  // The path may belong to another computer's workspace, or to a place where this workspace used to be.
  const here = inThisWorkspace(given, of.history)
  return here === given ? named : asNamed(here, of)
}

async function asNamed(given: string, of: Of): Promise<StoredPlace> {
  const { chatId, services } = of
  const sent = await foundAmong([sentInRecords(given, of)], services)
  if (sent) return sent
  const { at, isClosed } = await services.absoluteOnDisk(underCurrentName(given, of.history.moved), chatId)
  const found = await foundAmong([at], services)
  if (!found) return { at, isClosed }
  // What the chat could open stays open to it as a link, wherever the person moved it.
  const isStillClosed = isClosed && (await services.absoluteOnDisk(services.shellPath(found.at), chatId)).isClosed
  return { ...found, isClosed: isStillClosed }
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
  return rest === undefined ? undefined : path.join(record.hostRoot, CHAT_FOLDER_NAMES.attachments, rest)
}

async function relativeOnDisk(given: string, { chatId, folders, services }: Of): Promise<StoredPlace | undefined> {
  const relative = path.normalize(given)
  const inWork = resolvePathWithinChatDir({ dir: folders.chat.hostRoot, filePath: relative })
  if (inWork === undefined) return undefined
  const steps = relative.split(path.sep)
  const handedOver = chatId && steps[0] === 'output' ? services.movedOutputOf(chatId, steps.join('/')) : undefined
  // The agent's shell also writes paths relative to the workspace's top folder.
  const isSent = steps[0] === CHAT_FOLDER_NAMES.attachments && folders.record
  const otherwise = path.join(isSent ? isSent.hostRoot : getWorkspaceConfig().rootDir, relative)
  return (await foundAmong([inWork, handedOver, otherwise], services)) ?? { at: inWork }
}

/** Resolves a path in a folder. Returns nothing if the path leads out of it. */
export function resolvePathWithinChatDir({ dir, filePath }: { dir: string; filePath: string }): string | undefined {
  const relative = path.normalize(filePath)
  const leadsOut = relative === '..' || relative.startsWith(`..${path.sep}`) || path.isAbsolute(relative)
  return leadsOut ? undefined : path.resolve(dir, relative)
}
