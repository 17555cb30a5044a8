/*
 * Turns the stored causes and the current facts into notices with finished texts. `ownNotices`
 * decides which causes apply and calls one small builder for each. The builders read no clock and
 * no files and keep no state, so the same input gives the same notices with the same ids. That
 * matters because marks such as `dismissedAt` are stored by id: whatever goes into an id decides
 * when a dismissed notice counts as a new one. Filtering out dismissed notices and sorting by date
 * are left to the caller.
 */
import path from 'node:path'
import { fewQuoted } from '../../src/shared/few-named.ts'
import type { SandboxOff } from '../shell/sandbox/wrap.ts'
import type { MoveNotMade, Notice, NoticesState, SignedOutRecord, SmallWindow } from './notice.ts'

// Notices that the app creates itself, from what it knows about this computer.

/** The facts that determine which notices there are. */
export type OwnNoticesFacts = {
  /**
   * Compared with the versions in stored updates, and part of the ids of the sandbox notices.
   */
  version: string
  /**
   * In milliseconds. Serves as the date of conditions that have no recorded time of their own, so
   * that they don't seem newer each time the list is made.
   */
  launchedAt: number
  /**
   * Undefined means that there is nothing to report.
   */
  sandboxOff: SandboxOff | undefined
  /**
   * Whether agents may run programs although no sandbox confines them. It lowers the notice from
   * critical to info and changes its id.
   */
  allowsProgramsWithoutSandbox: boolean
  /** Whether web pages run without the browser's own sandbox. */
  isBrowserSandboxOff: boolean
  /** Whether this build has release notes. */
  hasReleaseNotes: boolean
  /** The page with builds to install manually. Undefined if there is no website. */
  downloadUrl?: string
  /** The default model's connection and name. */
  defaultModel?: { providerConfigId?: string; name?: string }
  /** How much upgrades and moves couldn't bring over into the open workspace, and when something new was last left. */
  leftBehind: { at: number; count: number }
  /** The system's name for the trash. */
  trashName: string
  /** This computer's name for the open workspace. */
  workspaceId: string
}

/**
 * The keys are the types of stored sign-outs. A type added to the schema needs a name here too.
 */
const SIGN_IN_NAMES = { 'chatgpt-account': 'ChatGPT', 'claude-account': 'Claude', 'grok-account': 'Grok' } as const

/**
 * `toISOString` throws on a time that isn't a valid date, so one bad `at` would fail the whole
 * list.
 */
const iso = (time: number) => new Date(time).toISOString()

/**
 * Also called by `mark` with the ids of other workspaces, to learn which notices still have a
 * cause. Only unsent drafts and sign-outs depend on the workspace. The order below shows wherever
 * dates are equal, since sorting by date keeps it.
 */
export function ownNotices(
  {
    changedWhileSent,
    chatsClosed,
    cutOffPlacings,
    earlierTexts,
    installFailed,
    moveNotMade,
    signedOut,
    smallWindows,
    startedOver,
    unsentDrafts,
    updated,
    updateWaits,
  }: NoticesState,
  facts: OwnNoticesFacts,
): Notice[] {
  // A finished update is matched by its target and a failed or waiting one by its start. With a
  // stored change from 1.0.0 to 1.1.0, a build 1.0.0 can show the failure and a build 1.1.0 the
  // success, and any other build shows neither.
  const { leftBehind, sandboxOff, version } = facts
  return [
    ...(updated?.to === version ? [updatedNotice(updated, facts)] : []),
    ...(installFailed?.from === version ? [installFailedNotice(installFailed, facts)] : []),
    ...(updateWaits?.from === version ? [updateWaitsNotice(updateWaits)] : []),
    ...(sandboxOff === 'windows' ? [windowsSandboxOffNotice(facts)] : sandboxOff ? [sandboxOffNotice(sandboxOff, facts)] : []),
    ...(facts.isBrowserSandboxOff ? [browserSandboxOffNotice(facts)] : []),
    ...(leftBehind.count ? [leftBehindNotice(leftBehind)] : []),
    ...(chatsClosed ? [chatsClosedNotice(chatsClosed)] : []),
    ...(moveNotMade ? [moveNotMadeNotice(moveNotMade)] : []),
    ...(changedWhileSent ? [changedWhileSentNotice(changedWhileSent, facts)] : []),
    ...cutOffPlacings.map(cutOffPlacingNotice),
    ...earlierTexts.map(earlierTextNotice),
    ...unsentDrafts.filter(({ workspace }) => workspace === facts.workspaceId).map(unsentDraftNotice),
    ...(startedOver ? [startedOverNotice(startedOver, facts)] : []),
    ...Object.values(smallWindows).map(smallWindowNotice),
    ...Object.entries(signedOut[facts.workspaceId] ?? {}).map(([id, account]) => signedOutNotice(id, account, facts)),
  ]
}

type Update = NonNullable<NoticesState['updated']>
/** Contains the time, so that installing the same version again creates a new notice. */
export const updateNoticeId = ({ at, to }: Update) => `updated-${to}-${at}`

/**
 * Finishing by a restart takes precedence in both title and body. An update the person asked for
 * or that restarted the app is `important` and so may appear as a toast, while others only add a
 * dot. Without release notes there is no button, as its page would be empty.
 */
function updatedNotice(update: Update, { hasReleaseNotes }: OwnNoticesFacts): Notice {
  const { asked, at, from, restarted, to } = update
  return {
    id: updateNoticeId(update),
    kind: 'update',
    severity: asked || restarted ? 'important' : 'info',
    title: restarted ? 'Tesselwick restarted to finish updating' : `Tesselwick updated to ${to}`,
    body: restarted || !hasReleaseNotes ? `You’re on version ${to} now.` : `See what’s changed since version ${from}.`,
    publishedAt: iso(at),
    ...(hasReleaseNotes && { action: { label: 'What’s new', href: `/release-notes?since=${encodeURIComponent(from)}` } }),
  }
}

/**
 * Without a download page the key `action` is missing altogether, because spreading undefined adds
 * nothing.
 */
const installFailedNotice = ({ at, from, to }: NonNullable<NoticesState['installFailed']>, { downloadUrl }: OwnNoticesFacts): Notice => ({
  id: `install-failed-${to}-${at}`,
  kind: 'update',
  severity: 'important',
  title: `Tesselwick couldn’t update to ${to}`,
  body: `You’re still on version ${from}. Tesselwick will try again with the next update.`,
  publishedAt: iso(at),
  ...(downloadUrl && { action: { label: 'Download manually', url: downloadUrl } }),
})

/**
 * `what` lands in the middle of a sentence, so it has to be a phrase without a capital or a full
 * stop. There is no button, since the person has to finish the work first.
 */
const updateWaitsNotice = ({ at, to, what }: NonNullable<NoticesState['updateWaits']>): Notice => ({
  id: `update-waits-${to}-${at}`,
  kind: 'update',
  severity: 'important',
  title: 'An update is waiting for you',
  body: `Version ${to} is ready, but restarting would cut off ${what}. Finish or close that, or restart Tesselwick yourself.`,
  publishedAt: iso(at),
})

/**
 * `as const` keeps `Permissions` a literal type, which the action's type requires.
 */
const OPEN_PERMISSIONS = { label: 'Open Settings', settings: 'Permissions' } as const

/**
 * The id has no time in it, as the condition is found again at each launch and a dismissed notice
 * would return every time. With the version in it, as in
 * `sandbox-off-no-bubblewrap-refused-2.0.0`, it returns once per version, and also when the
 * permission changes.
 */
function sandboxOffNotice(reason: SandboxOff, { allowsProgramsWithoutSandbox: isAllowed, launchedAt, version }: OwnNoticesFacts): Notice {
  // Just this reason can be solved with a command. That hint comes first, even if programs are
  // already allowed to run, because a working sandbox is better than the permission.
  const hasCommand = reason === 'user-namespaces-closed'
  const wayOut = hasCommand ? 'One command lets their sandbox start.' : isAllowed ? '' : 'You can let them run anyway.'
  return {
    id: `sandbox-off-${reason}-${isAllowed ? 'allowed' : 'refused'}-${version}`,
    kind: 'security',
    severity: isAllowed ? 'info' : 'critical',
    title: isAllowed ? 'Programs run without a sandbox' : 'Agents can’t run programs',
    body: `Nothing on this computer keeps ${isAllowed ? 'agents’ programs' : 'them'} inside the folders you allow. ${wayOut}`.trim(),
    publishedAt: iso(launchedAt),
    action: OPEN_PERMISSIONS,
  }
}

/**
 * Stays critical whatever `allowsProgramsWithoutSandbox` says, and unlike the notice above has no
 * variant for it in its id.
 */
const windowsSandboxOffNotice = ({ launchedAt, version }: OwnNoticesFacts): Notice => ({
  id: `sandbox-off-windows-${version}`,
  kind: 'security',
  severity: 'critical',
  title: 'Agents’ programs can open any folder',
  body: 'On Windows, Tesselwick can’t keep agents’ programs inside the folders you allow.',
  publishedAt: iso(launchedAt),
  action: OPEN_PERMISSIONS,
})

const browserSandboxOffNotice = ({ launchedAt, downloadUrl, version }: OwnNoticesFacts): Notice => ({
  id: `browser-sandbox-off-${version}`,
  kind: 'security',
  severity: 'important',
  title: 'Web pages run with less protection',
  body: 'This computer keeps the browser’s own sandbox from working in this version of Tesselwick.',
  publishedAt: iso(launchedAt),
  ...(downloadUrl && { action: { label: 'Learn more', url: downloadUrl } }),
})

/**
 * The id depends on the time alone. If `count` changes while `at` stays, the text is adapted but a
 * dismissed notice stays away. Something newly left behind moves `at` and brings it back.
 */
const leftBehindNotice = ({ at, count }: OwnNoticesFacts['leftBehind']): Notice => ({
  id: `left-behind-${at}`,
  kind: 'announcement',
  severity: 'important',
  title: 'Some things weren’t brought over',
  body: `${count === 1 ? 'One thing is' : `${count} things are`} still where an earlier version or your former folder kept ${count === 1 ? 'it' : 'them'}, untouched. Settings says why.`,
  publishedAt: iso(at),
  action: { label: 'Show', settings: 'Storage', setting: 'left-behind' },
})

/**
 * Another number of chats gives another id, so the notice returns after being dismissed if more
 * chats turn out to be closed. The store accepts no count below 1, so the singular texts stand for
 * exactly one.
 */
const chatsClosedNotice = ({ at, count }: NonNullable<NoticesState['chatsClosed']>): Notice => ({
  id: `chats-closed-${count}-${at}`,
  kind: 'announcement',
  severity: 'important',
  title: count > 1 ? 'Some chats couldn’t be opened' : 'One chat couldn’t be opened',
  body: `${count > 1 ? `${count} chats belong` : 'It belongs'} to another account, as after a start with “sudo”. Make your Tesselwick folder yours again (“sudo chown -R $USER” and its name), then restart Tesselwick.`,
  publishedAt: iso(at),
})

/**
 * `path` is renamed to `folder` because it would otherwise hide the module whose `basename` is
 * needed below.
 */
const startedOverNotice = ({ at, path: folder }: NonNullable<NoticesState['startedOver']>, { trashName }: OwnNoticesFacts): Notice => ({
  id: `started-over-${at}`,
  kind: 'announcement',
  severity: 'important',
  title: 'Your chats weren’t in your folder',
  body: `Tesselwick couldn’t find your chats in “${path.basename(folder)}”, so it started fresh there. If you deleted its .tesselwick folder by mistake, quit Tesselwick, rename the .tesselwick folder that is there now, then put the old one back from the ${trashName}.`,
  publishedAt: iso(at),
})

/**
 * A lack of room is checked first and hides `uncopied`. For `uncopied` the text gives both the
 * name and the folder of the file, so that the person can find it.
 */
const moveNotMadeNotice = ({ at, isFull, to, uncopied }: MoveNotMade): Notice => ({
  id: `move-not-made-${at}`,
  kind: 'announcement',
  severity: 'important',
  title: 'Your folder wasn’t moved',
  body: isFull
    ? `There isn’t enough room for it in “${path.basename(to)}”, so everything stayed where it was. Make room there, or choose another folder.`
    : uncopied === undefined
      ? `Tesselwick couldn’t move it to “${path.basename(to)}”, so everything stayed where it was. You can try again in Settings.`
      : `“${path.basename(uncopied)}” can’t be copied there, and your chats need it, so everything stayed where it was. It’s in “${path.dirname(uncopied)}”.`,
  publishedAt: iso(at),
})

type ChangedWhileSent = NonNullable<NoticesState['changedWhileSent']>
/**
 * Exported so that the id can be worked out from the stored entry alone, without building the
 * notice. The notice below uses the same function, so the two can't drift apart.
 */
export const changedWhileSentId = ({ at }: ChangedWhileSent) => `changed-while-sent-${at}`

/**
 * The store accepts only entries with at least one name, so the sentence is never left without a
 * file.
 */
function changedWhileSentNotice(changed: ChangedWhileSent, { trashName }: OwnNoticesFacts): Notice {
  const { at, names } = changed
  const isOne = names.length === 1
  return {
    id: changedWhileSentId(changed),
    kind: 'announcement',
    // Critical, so that it stays until it is closed: the person believes that the message contains their latest changes.
    severity: 'critical',
    title: isOne ? 'A file changed while it was being sent' : 'Files changed while they were being sent',
    body: `Your message may not have your last changes to ${fewQuoted(names)}. You’ll find ${isOne ? 'the file' : 'the files'} with them in the ${trashName}.`,
    publishedAt: iso(at),
  }
}

/**
 * Expects at least one missing path, since the first one is part of the id and tells apart entries
 * with the same time. The button passes on only what is missing, so files that are complete aren't
 * placed twice.
 */
function cutOffPlacingNotice({ at, folder, missing, op, placed }: NoticesState['cutOffPlacings'][number]): Notice {
  const namesOf = (paths: readonly string[]) => fewQuoted(paths.map((file) => path.basename(file)))
  // If nothing was placed, this sentence is left out. Names are shown without their folders, while
  // the action below keeps the full paths.
  const there = placed.length ? `${namesOf(placed)} ${placed.length === 1 ? 'is' : 'are'} complete. ` : ''
  return {
    id: `cut-off-placing-${at}-${missing[0]}`,
    kind: 'announcement',
    severity: 'important',
    title: `Not everything was ${op === 'copy' ? 'copied' : 'moved'} to “${path.basename(folder)}”`,
    body: `Tesselwick closed in the middle. ${there}${namesOf(missing)} ${missing.length === 1 ? 'is' : 'are'} missing there.`,
    publishedAt: iso(at),
    action: { label: op === 'copy' ? 'Copy the rest' : 'Move the rest', place: { folder, op, paths: missing } },
  }
}

/**
 * `reason` follows as a sentence of its own, so it needs a capital and a full stop. The draft's id
 * keeps notices apart that were noted in the same millisecond.
 */
const unsentDraftNotice = ({ at, draftId, href, reason, words }: NoticesState['unsentDrafts'][number]): Notice => ({
  id: `unsent-draft-${at}-${draftId}`,
  kind: 'announcement',
  severity: 'important',
  title: words ? `“${words}” wasn’t sent` : 'A message wasn’t sent',
  body: `Your phone asked this computer to send it. ${reason}`,
  publishedAt: iso(at),
  action: { label: 'Open draft', href },
})

/**
 * The title names the changed file, but the button opens the earlier text. `place` is in the id
 * because several interrupted saves can be noted at the same time. It is encoded, as a path may
 * contain characters such as `&` or `#` that would cut the address short.
 */
const earlierTextNotice = ({ at, file, place }: NoticesState['earlierTexts'][number]): Notice => ({
  id: `earlier-text-${at}-${place}`,
  kind: 'announcement',
  severity: 'important',
  title: `“${path.basename(file)}” may be incomplete`,
  body: `Tesselwick closed while it was saving this file, and the file has changed since. The earlier text is in “${path.basename(place)}”.`,
  publishedAt: iso(at),
  action: { label: 'Open', href: `/files?file=${encodeURIComponent(place)}` },
})

/** How to set a larger window, by the kind of the server. */
const LARGER_WINDOW: Partial<Record<string, string>> = {
  jan: 'In Jan, set the model’s “Context Size” to 32768',
  lmstudio: 'In LM Studio, load the model with a “Context Length” of 32768',
  localai: 'In LocalAI, set the model’s “context_size” to 32768',
  ollama: 'In Ollama’s settings, set “Context length” to 32k (or start it with OLLAMA_CONTEXT_LENGTH=32768)',
}

/**
 * The hints above have no full stop because this sentence goes on after them. A server without an
 * entry gets the general advice. The number is always written the American way, 4096 as “4,096”,
 * to fit the English text.
 */
const smallWindowNotice = ({ at, counted, model, server }: SmallWindow): Notice => ({
  id: `small-window-${at}`,
  kind: 'announcement',
  severity: 'critical',
  title: `${model} misses the beginning of your chats`,
  body: `Its server let it read only ${counted.toLocaleString('en-US')} tokens, so it doesn’t know what Tesselwick can do. ${LARGER_WINDOW[server] ?? 'Start the server with a context window of 32768 tokens'}, then start a new chat.`,
  publishedAt: iso(at),
})

/**
 * `id` is the connection's id, the key under which the sign-out is stored. Together with the time
 * it makes each new sign-out a new notice, even for the same account.
 */
function signedOutNotice(id: string, { at, label, type }: SignedOutRecord, { defaultModel }: OwnNoticesFacts): Notice {
  const name = SIGN_IN_NAMES[type]
  // Without a default model the left side is undefined and equals no id, so the notice is `info`.
  const isWaitedFor = defaultModel?.providerConfigId === id
  // The label tells several accounts of one service apart. With it, the text below can say “its
  // models”, and without it the service has to be named. If the default model has no known name,
  // the service's models stand in for it.
  const phrase = label ? `Sign in to ${label} again` : 'Sign in again'
  const models = `${name}’s models`
  return {
    id: `signed-out-${id}-${at}`,
    kind: 'account',
    severity: isWaitedFor ? 'critical' : 'info',
    title: `You’re signed out of ${name}`,
    body: isWaitedFor
      ? `${phrase} to keep using ${defaultModel?.name ?? models}.`
      : label
        ? `${phrase} to use its models.`
        : `${phrase} to use ${models}.`,
    publishedAt: iso(at),
    action: { label: 'Sign in again', settings: 'Providers', setting: type },
  }
}
