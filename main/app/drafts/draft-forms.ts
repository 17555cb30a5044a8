import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Draft, DraftContext, DraftPath } from '../../../src/shared/drafts.ts'
import { contextEntryOf, contextLineOf } from '../../draft-files/context-lines.ts'
import { renderDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'

// Converts drafts between the form that windows use and the form in their files.

/** The workspace's folder, and this computer's id there. Without the id, every reply is in this computer's box. */
export type DraftPlace = { root: string; device?: DeviceId | undefined }

/** `own` is the draft's folder, if everything in it belongs to the draft. */
export function draftFileOf(draft: Draft, { device, root }: DraftPlace, own?: string): DraftFile {
  const {
    id,
    words,
    chatId,
    elsewhere,
    sendOn,
    sendingTo,
    isFromLink,
    projectId,
    projectSource,
    formerProjectId,
    folder,
    attached = [],
    context = [],
  } = draft
  // Files in the draft's own folder belong to it without being listed.
  const outside = attached.filter((item) => own === undefined || !isBelow(own, item.path))
  const lines = [...outside, ...context].map((item) => contextLineOf(item, { dir: folder, root }))
  const box = elsewhere ? elsewhere.device : device
  return {
    id,
    created: new Date(draft.createdAt),
    updated: new Date(draft.updatedAt),
    ...(chatId !== undefined && { chat: chatId }),
    ...(sendOn !== undefined && { send: sendOn }),
    // Not stored as `chat`, or another device would take this for a reply to a chat that is still being created.
    ...(sendingTo !== undefined && { sending: sendingTo }),
    ...(chatId !== undefined && box !== undefined && { box }),
    ...(projectId !== undefined && projectSource !== 'suggested' && { project: projectId }),
    ...(formerProjectId !== undefined && { formerProject: formerProjectId }),
    ...(isFromLink && { isFromLink }),
    ...(lines.length > 0 && { context: Array.from(new Set(lines)) }),
    words,
  }
}

type ReadDraft = {
  dir: string
  form: DraftFile
  items: DraftPath[]
  isFromElsewhere?: boolean | undefined
  /** The name of the computer in whose box the reply is. */
  computer?: string | undefined
}

export function draftOf({ computer, dir, form, isFromElsewhere = false, items }: ReadDraft, { device, root }: DraftPlace): Draft {
  const context = (form.context ?? []).flatMap((line): DraftContext[] => {
    const entry = contextEntryOf(line, { dir, root })
    return entry && !('path' in entry && isBelow(dir, entry.path)) ? [entry] : []
  })
  // Ignore an impossible chat id, because such a reply could never be sent.
  const chatId = ChatIdSchema.safeParse(form.chat).data
  const sendingTo = ChatIdSchema.safeParse(form.sending).data
  // After a move to a new computer, the box of the old one is this one's for as long as nobody else has written there.
  const isElsewhere = device && isFromElsewhere && form.box !== device
  return {
    id: form.id,
    words: form.words,
    createdAt: form.created.getTime(),
    updatedAt: form.updated.getTime(),
    folder: dir,
    ...(chatId && { chatId }),
    ...(sendingTo && { sendingTo }),
    ...(chatId && isElsewhere && { elsewhere: { computer, device: form.box } }),
    ...(isFromElsewhere && { isFromElsewhere }),
    ...(form.send !== undefined && { sendOn: form.send }),
    ...(form.project !== undefined && { projectId: form.project }),
    ...(form.formerProject !== undefined && { formerProjectId: form.formerProject }),
    ...(form.isFromLink && { isFromLink: true }),
    ...(context.length > 0 && { context }),
    ...(items.length > 0 && { attached: items, inFolder: items }),
  }
}

/**
 * Updates a draft of which only the folder has changed. Files that are gone are no longer attached. Whether to attach new ones is up to the
 * composer.
 */
export function withFolderOf(held: Draft, read: Draft): Draft {
  const { attached, inFolder: _before, ...rest } = held
  const dir = read.folder ?? ''
  const here = new Set(read.inFolder?.map((item) => item.path))
  const left = attached?.filter((item) => here.has(item.path) || !isBelow(dir, item.path)) ?? []
  return {
    ...rest,
    folder: read.folder,
    ...(read.isFromElsewhere && { isFromElsewhere: true }),
    ...(left.length > 0 && { attached: left }),
    ...(read.inFolder && { inFolder: read.inFolder }),
  }
}

/** Whether a draft contains nothing that anybody would miss. */
export const isEmptyDraft = ({ words, context, project, send, sending }: DraftFile): boolean =>
  !words.trim() && !context && project === undefined && send === undefined && sending === undefined

/** What a draft's file says of the draft, without what other programs store there. */
export const textOf = ({ others: _others, ...form }: DraftFile): string => renderDraftFile(form)
/** Changes whenever something in the draft's folder does. */
export const folderKeyOf = (items: readonly DraftPath[]): string => JSON.stringify(items)
