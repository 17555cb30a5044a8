import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { closedUserNamespaces } from '@tesselwick/shared/processes/user-namespaces.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { diskRefusalOf } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { FilledInSchema } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import { LevelSchema, PlaceIdSchema, type PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { NoteSchema } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import { PermissionDecisionSchema, QuestionAnswerSchema } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { hearDisks, isOnSilentDisk } from '../base/disks/silent-disks.ts'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { procedure, toProcedureError } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { thisDisk } from '../files/disk/disk.ts'
import { endingWhatLosesFolders } from '../shell/processes/closed-folders.ts'
import { nativeSandboxOff } from '../shell/sandbox/wrap.ts'
import { answerAsk, answerQuestionAsk, declineSignInAsk, ownWaitingAsk } from './asks/answer-asks.ts'
import { runningAskDriver } from './asks/ask-driver.ts'
import { chatAsks } from './asks/chat-asks.ts'
import { givenOnCards, signInOfCall } from './asks/drawn-asks.ts'
import { fillIn, filledInChanges, filledInOf } from './asks/filled-in.ts'
import { openAsksUntil, createTimedChange } from './asks/open-asks.ts'
import { letBlockedThrough } from './asks/protection-note.ts'
import { withOfferOutcome } from './model-tools/offer-feedback.ts'
import { foldersBlockedByMacos } from '../permissions/places/blocked-by-macos.ts'
import { withFolderLevel, withPlaceLevel } from '../permissions/folder-level.ts'
import { lostClosedPaths } from '../permissions/following/follow-closed.ts'
import { removeGrant } from '../permissions/grants/chat-grants.ts'
import { view } from '../permissions/settings-view.ts'
import { endedBy, withoutClosing, type Closing } from '../permissions/undo-closing.ts'
import {
  readPermissionSettings,
  resetPermissionSettings,
  UnreadablePermissionsError,
  updatePermissionSettings,
} from '../permissions/settings.ts'

const ofChat = z.object({ id: ChatIdSchema })
const ofAsk = ofChat.extend({ askId: z.string() })
const answering = procedure.errors({ BAD_REQUEST: {}, CONFLICT: {} })

const changesOf =
  (chatId: ChatId): Subscribe =>
  (onChange) =>
    publisher.subscribe('record.changed', ({ id, kind, live }) => id === chatId && kind === 'session' && !live && onChange())

/** Cards on which a chat waits for the person, and the answers to them. */
export const asks = {
  live: {
    /** The open cards of a chat, oldest first. */
    open: procedure.input(ofChat).handler(async function* ({ input: { id }, signal }) {
      const expiry = createTimedChange()
      const read = async () => {
        const open = await openAsksUntil(id)
        expiry.set(open.until)
        return open.asks
      }
      yield* distinct(liveRead({ changes: [changesOf(id), expiry.subscribe], read, signal }))
    }),
    /** What the person answered to the chat's questions, while the calls that asked don't tell it. */
    given: procedure.input(ofChat).handler(async function* ({ input: { id }, signal }) {
      const expiry = createTimedChange()
      const read = async () => {
        expiry.set((await openAsksUntil(id)).until)
        return givenOnCards(await chatAsks().chatAskStates(id), chatAsks().device)
      }
      yield* distinct(liveRead({ changes: [changesOf(id), expiry.subscribe], read, signal }))
    }),
    /** What the person has filled in on the chat's cards. */
    filledIn: procedure.input(ofChat).handler(async function* ({ input: { id }, signal }) {
      yield* distinct(liveRead({ changes: [filledInChanges], read: () => filledInOf(id), signal }))
    }),
    /** The sign-in card that a `connect_app` call put up, or null if it put up none. */
    signInOfCall: procedure.input(ofChat.extend({ partId: StoreId.PartSchema })).handler(async function* ({
      input: { id, partId },
      signal,
    }) {
      const read = async () => signInOfCall(await chatAsks().chatAskStates(id), partId, chatAsks().device)
      yield* distinct(liveRead({ changes: [changesOf(id)], read, signal }))
    }),
  },
  /** Handles "Allow", "Always allow" and "Not now", and "Done" and "Skip" for a page. */
  answerPermission: answering
    .input(ofAsk.extend({ decision: PermissionDecisionSchema }))
    .handler(async ({ errors, input: { askId, decision, id } }) =>
      told(errors.UNKNOWN, answerAsk(await runningAskDriver(), id, askId, decision)),
    ),
  answerQuestion: answering
    .input(ofAsk.extend({ answer: QuestionAnswerSchema.extend({ note: NoteSchema.optional() }) }))
    .handler(async ({ errors, input: { answer, askId, id } }) =>
      told(errors.UNKNOWN, answerQuestionAsk(await runningAskDriver(), id, askId, answer)),
    ),
  fillIn: procedure
    .input(ofChat.extend({ filled: z.array(FilledInSchema) }))
    .handler(async ({ input: { filled, id } }) => fillIn(id, filled)),
  /** Handles "Not now" on a sign-in card. */
  declineSignIn: answering.input(ofAsk).handler(async ({ input: { askId, id } }) => declineSignInAsk(await runningAskDriver(), id, askId)),
  /**
   * Checks again whether the system lets the app in, after the person has changed its settings. If Windows blocked programs, lets them
   * through, for which Windows asks for an administrator's consent.
   */
  lookAgain: answering.input(ofAsk).handler(async ({ errors, input: { askId, id } }) => {
    const driver = await runningAskDriver()
    const ask = await ownWaitingAsk(driver.asks, id, askId)
    const look = async () => {
      if (ask.stage.on === 'windows-blocked' && !(await letBlockedThrough(ask))) return
      await driver.startLook(id, ask, ask.stage.allowed)
    }
    await told(errors.UNKNOWN, look())
  }),
}

/** Windows get only the messages of expected errors, and these messages are for the person. */
async function told(unknown: (given: { message: string; cause: unknown }) => Error, work: Promise<void>): Promise<void> {
  try {
    await work
  } catch (error) {
    if (!(error instanceof Error) || ('code' in error && !diskRefusalOf(error))) throw error
    throw unknown({ message: error.message, cause: error })
  }
}

const pathInput = z.object({ path: z.string().refine((given) => path.isAbsolute(given), { error: 'Not a full path' }) })
const appInput = z.object({ name: z.string().min(1) })

const change = (how: (settings: PermissionSettings) => PermissionSettings) =>
  endingWhatLosesFolders(async () => {
    await updatePermissionSettings(how)
    publisher.publish('preferences.updated', null)
    publisher.publish('projects.changed', null)
  })

let lastClosing: (Closing & { id: string }) | undefined

/** Returns what chats and projects lost by the new level, if they lost anything. `undoClosing` takes it back. */
async function changeLevel(how: (settings: PermissionSettings) => PermissionSettings): Promise<{ id: string; ended: string[] } | null> {
  let closing: Closing | undefined
  await change((before) => {
    const after = how(before)
    closing = { after, before }
    return after
  })
  const ended = closing ? endedBy(closing) : []
  if (!closing || !ended.length) return null
  const id = randomUUID()
  lastClosing = { ...closing, id }
  return { id, ended }
}

/** Returns what Settings shows, or null while the settings can't be read. In that case everything is closed until they are reset. */
function shownPermissions() {
  try {
    return { ...view(readPermissionSettings(), nativeSandboxOff()), sandboxOpenedBy: closedUserNamespaces()?.openedBy }
  } catch (error) {
    if (error instanceof UnreadablePermissionsError) return null
    throw error
  }
}

/** A disk that doesn't answer may still have the folder. */
const isMissing = (folder: string): Promise<boolean> =>
  thisDisk.look('examine', { at: folder }).then(
    () => false,
    (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? ''),
  )

/** What the agent may use on this computer, as Settings shows and changes it. */
export const permissions = {
  /** The folders that are open to the agent but that macOS keeps the app out of. */
  blockedByMacos: procedure.handler(() => {
    const shown = shownPermissions()
    const open = [...(shown?.folders ?? []).map(({ level, path: at }) => ({ level, paths: [at] })), ...(shown?.places ?? [])]
    return foldersBlockedByMacos(open.flatMap(({ level, paths }) => (level === 'allow' ? paths : [])))
  }),
  /**
   * The folders with a level of their own that aren't where they were, or whose disk doesn't answer. Their levels stay, because they may
   * come back. What is `lost` was closed, and is neither where it was nor near it.
   */
  missingFolders: procedure.handler(async () => {
    const folders = (shownPermissions()?.folders ?? []).map((folder) => folder.path)
    await hearDisks(folders)
    const silent = folders.filter(isOnSilentDisk)
    const isThere = await Promise.all(folders.map(async (folder) => silent.includes(folder) || !(await isMissing(folder))))
    return { lost: await lostClosedPaths(), missing: folders.filter((_, index) => !isThere[index]), silent }
  }),
  live: {
    get: procedure.handler(async function* ({ signal }) {
      const changes: Subscribe[] = [
        (onChange) => publisher.subscribe('preferences.updated', onChange),
        (onChange) => publisher.subscribe('record.changed', ({ kind }) => kind === 'settings' && onChange()),
      ]
      yield* distinct(liveRead({ changes, read: shownPermissions, signal }))
    }),
  },
  setFolderLevel: procedure
    .input(pathInput.extend({ level: LevelSchema }))
    .handler(({ input }) => changeLevel((settings) => withFolderLevel(settings, input.path, input.level))),
  removeFolder: procedure
    .input(pathInput)
    .handler(({ input }) =>
      change((settings) => ({ ...settings, folders: settings.folders.filter((folder) => folder.path !== input.path) })),
    ),
  /** Revokes one chat's access to a folder or file. */
  takeBack: procedure
    .input(pathInput.extend({ chatId: z.string() }))
    .handler(({ input }) => endingWhatLosesFolders(() => removeGrant(input.chatId, input.path))),
  setPlaceLevel: procedure
    .input(z.object({ place: PlaceIdSchema.exclude(['output']), level: LevelSchema }))
    .handler(({ input: { level, place } }) => changeLevel((settings) => withPlaceLevel(settings, place, level))),
  undoClosing: procedure
    .errors({ CONFLICT: {} })
    .input(z.object({ id: z.string() }))
    .handler(async ({ errors, input }) => {
      const closing = lastClosing
      if (closing?.id !== input.id) throw errors.CONFLICT({ message: 'You’ve closed something else since.' })
      await change((now) => withoutClosing(now, closing))
      lastClosing = undefined
    }),
  setAppLevel: procedure
    .input(appInput.extend({ level: LevelSchema }))
    .handler(({ input: { level, name } }) =>
      change((settings) => ({ ...settings, apps: settings.apps.map((app) => (app.name === name ? { ...app, level } : app)) })),
    ),
  removeApp: procedure
    .input(appInput)
    .handler(({ input: { name } }) => change((settings) => ({ ...settings, apps: settings.apps.filter((app) => app.name !== name) }))),
  /** Sets the switch "Use folders without asking". */
  setEveryFolder: procedure
    .input(z.object({ enabled: z.boolean() }))
    .handler(({ input: { enabled } }) => change((settings) => ({ ...settings, dangerouslyAllowEveryFolder: enabled }))),
  reset: procedure.handler(() =>
    endingWhatLosesFolders(async () => {
      await resetPermissionSettings()
      publisher.publish('preferences.updated', null)
      publisher.publish('projects.changed', null)
    }),
  ),
}

export const feedbackOffers = {
  /** Records on the call what the person did with its card. The card doesn't change after that. */
  settle: procedure
    .input(
      ofChat.extend({
        sessionId: StoreId.SessionSchema,
        messageId: StoreId.MessageSchema,
        partId: StoreId.PartSchema,
        outcome: z.enum(['sent', 'dismissed']),
      }),
    )
    .handler(async ({ errors, input: { id, outcome, ...ids } }) => {
      const written = await ChatWrites.updatePart({ chatId: id, ...ids }, (part) => withOfferOutcome(part, outcome))
      if (!written.ok) throw toProcedureError(written.error, errors)
    }),
}
