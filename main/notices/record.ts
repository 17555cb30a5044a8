import { existsSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { isOnSilentDisk } from '../base/disks/silent-disks.ts'
import type { Places } from '../base/files/moves/move-trail.ts'
import { movedPath } from '../base/files/moves/moved-path.ts'
import { ANY_WORKSPACE, type MoveNotMade, type NoticesState, type SignedOutRecord, type SmallWindow } from './notice.ts'
import { changedWhileSentId, updateNoticeId } from './own-notices.ts'
import type { SignedOutAccount } from '../platform/sign-in/signed-out.ts'
import { noticesServices } from './services.ts'
import { getNoticesStore } from './store.ts'

// What the app has to report about this computer. Each kind has one slot, which holds the latest report.

const EARLIER_TEXTS_MAX = 5
const UNSENT_DRAFTS_MAX = 5

/** A report that can't be written, for example because the disk is full, must not hold up whoever makes it. It is shown all the same. */
const keep = (change: Partial<NoticesState>) => getNoticesStore().hold((now) => ({ ...now, ...change }))

/**
 * Records the open workspace's accounts of one kind that were signed out. Recording the same ones again changes nothing, so a dismissed notice stays away.
 */
export function recordSignedOut(type: AccountKind, accounts: readonly SignedOutAccount[], now = Date.now()): void {
  if (type === 'tesselwick') return
  const { workspaceId } = noticesServices()
  const { [ANY_WORKSPACE]: ofAny, ...all } = getNoticesStore().get('signedOut')
  const before = { ...ofAny, ...all[workspaceId] }
  const others = Object.entries(before).filter(([, account]) => account.type !== type)
  const own = accounts.map(({ label, providerConfigId }): [string, SignedOutRecord] => [
    providerConfigId,
    { at: before[providerConfigId]?.at ?? now, type, ...(label !== undefined && { label }) },
  ])
  const signedOut = Object.fromEntries([...others, ...own])
  if (ofAny || !isDeepStrictEqual(signedOut, before)) keep({ signedOut: { ...all, [workspaceId]: signedOut } })
}

/** Records that a model's server drops the beginning of requests. Each model is told of once. */
export function noteSmallWindow(modelURI: string, found: Omit<SmallWindow, 'at'>, now = Date.now()): void {
  const before = getNoticesStore().get('smallWindows')
  if (!Object.hasOwn(before, modelURI)) keep({ smallWindows: { ...before, [modelURI]: { at: now, ...found } } })
}

/** Records how many tokens a model's server read of a request that it didn't cut. If that is more than before, its window is larger now. */
export function noteWholeRequest(modelURI: string, counted: number): void {
  const { [modelURI]: small, ...others } = getNoticesStore().get('smallWindows')
  if (small && counted > small.counted) keep({ smallWindows: others })
}

/** Records that `count` chats belong to another user. */
export function noteChatsClosed(count: number, now = Date.now()): void {
  const before = getNoticesStore().get('chatsClosed')
  if (count <= 0) {
    if (before) getNoticesStore().delete('chatsClosed')
  } else if (before?.count !== count) keep({ chatsClosed: { at: now, count } })
}

export const noteStartedOver = (startedOver: { at: number; path: string }) =>
  keep({ startedOver: { ...startedOver, recordsId: noticesServices().openFolder().recordsId } })

export const noteMoveNotMade = (move: MoveNotMade) =>
  keep({ moveNotMade: { ...move, from: noticesServices().openFolder().path, workspace: noticesServices().workspaceId } })

/** Records that a message from another device couldn't be sent. A later try of the same one replaces it. */
export function noteUnsentDraft(unsent: Omit<NoticesState['unsentDrafts'][number], 'at' | 'workspace'>, now = Date.now()): void {
  const others = getNoticesStore()
    .get('unsentDrafts')
    .filter(({ draftId }) => draftId !== unsent.draftId)
  const workspace = noticesServices().workspaceId
  keep({ unsentDrafts: [{ at: now, ...unsent, workspace }, ...others].slice(0, UNSENT_DRAFTS_MAX) })
}

/** Call this with all drafts of the open workspace. The others have been sent or deleted. */
export function keepUnsentDrafts(ids: ReadonlySet<string>): void {
  const before = getNoticesStore().get('unsentDrafts')
  const after = before.filter(({ draftId, workspace }) => ids.has(draftId) || workspace !== noticesServices().workspaceId)
  if (after.length < before.length) keep({ unsentDrafts: after })
}

/** Several saves can have been interrupted at once. Of the texts from before, the latest are told. */
export function noteEarlierText({ at: place, file }: { file: string; at: string }, now = Date.now()): void {
  const others = getNoticesStore().get('earlierTexts')
  keep({ earlierTexts: [{ at: now, file, place }, ...others].slice(0, EARLIER_TEXTS_MAX) })
}

/** Records a copy or move that was cut off. It replaces the notice from which it was started to place the rest. */
export function noteCutOffPlacing(placing: Omit<NoticesState['cutOffPlacings'][number], 'at'>, now = Date.now()): void {
  const asked = new Set([...placing.placed, ...placing.missing])
  const others = getNoticesStore()
    .get('cutOffPlacings')
    .filter(({ folder, missing }) => folder !== placing.folder || !missing.every((at) => asked.has(at)))
  keep({ cutOffPlacings: [{ at: now, ...placing }, ...others].slice(0, EARLIER_TEXTS_MAX) })
}

/** Keeps the notices of earlier texts right when one of the files moves. */
export function followMoveInNotices(move: Places): void {
  const before = getNoticesStore().get('earlierTexts')
  const after = before.map(({ at: time, file, place }) => ({ at: time, file: movedPath(file, move), place: movedPath(place, move) }))
  if (!isDeepStrictEqual(before, after)) keep({ earlierTexts: after })
}

/** Adds to the names that nobody has read yet. */
export function noteChangedWhileSent(names: readonly string[], now = Date.now()): void {
  const { changedWhileSent: before, marks } = getNoticesStore().all()
  const read = before && marks[changedWhileSentId(before)]
  const unread = before && !read?.seenAt && !read?.dismissedAt ? before.names : []
  keep({ changedWhileSent: { at: now, names: Array.from(new Set([...unread, ...names])) } })
}

type Update = Omit<NonNullable<NoticesState['updated']>, 'at'>

/** Records that the app has started in a newer version. If nobody has read about the update before, the notice covers both. */
export function noteUpdate(update: Update, now = Date.now()): void {
  const { marks, updated: before } = getNoticesStore().all()
  const read = before && marks[updateNoticeId(before)]
  const isUnread = before !== undefined && !read?.seenAt && !read?.dismissedAt
  keep({
    installFailed: undefined,
    updateWaits: undefined,
    updated: { ...update, at: now, from: isUnread ? before.from : update.from },
  })
}

/** Records what an update waits for. It is told once for each update, with what holds it up now. */
export function noteUpdateWaits(waits: Omit<NonNullable<NoticesState['updateWaits']>, 'at'>, now = Date.now()): void {
  const before = getNoticesStore().get('updateWaits')
  const after = { ...waits, at: before?.to === waits.to ? before.at : now }
  if (!isDeepStrictEqual(before, after)) keep({ updateWaits: after })
}

export const noteInstallFailed = ({ from, to }: { from: string; to: string }, now = Date.now()) =>
  keep({ installFailed: { at: now, from, to } })

/** Removes what no longer applies: old records are back, the folder has moved after all, or files that a notice is about are gone. */
export function forgetSettled(): void {
  const { cutOffPlacings, earlierTexts, moveNotMade, startedOver } = getNoticesStore().all()
  const { openFolder, workspaceId } = noticesServices()
  const open = openFolder()
  const isRestored = startedOver?.path === open.path && startedOver.recordsId !== undefined && startedOver.recordsId !== open.recordsId
  const hasMoved = moveNotMade?.workspace === workspaceId && moveNotMade.from !== open.path
  keep({
    cutOffPlacings: cutOffPlacings.filter(({ missing }) => !missing.every(isDeleted)),
    earlierTexts: earlierTexts.filter(({ place }) => !isDeleted(place)),
    ...(hasMoved && { moveNotMade: undefined }),
    ...(isRestored && { startedOver: undefined }),
  })
}

/** Whether only the file is gone, and not the disk on which it was. */
const isDeleted = (file: string) => !isOnSilentDisk(file) && !existsSync(file) && existsSync(path.dirname(file))
