/*
 * Puts the app together from its rooms: it builds the services that several rooms share, hands
 * them to the functions that make rooms, and connects the results in `joinRooms`. Content
 * blocking, spelling and agent activity are created once here, so that the rooms that receive them
 * work with the same instance. `ROOMS` is built as soon as this module loads, so things that may
 * not exist yet, such as the desktop, are passed as functions to call later. Joining comes after
 * that and must be done before any room starts.
 */
import { joinAll } from '@tesselwick/shared/joint.ts'
import { agentRoom } from '../agent/room.ts'
import { createActivity } from '../agent-browser/chat-tabs/activity.ts'
import { agentBrowserRoom } from '../agent-browser/room.ts'
import { agentToolsRoom } from '../agent-tools/room.ts'
import { appsRoom } from '../apps/room.ts'
import { holders } from '../base/at-stake.ts'
import { logger } from '../base/logger.ts'
import { workspacePreferences } from '../base/preferences.ts'
import { createContentBlocking } from '../browser-session/content-blocking/content-blocking.ts'
import { createGuestCosts } from '../browser-session/guest-security/guest-cost.ts'
import { pageServicesRoom } from '../browser-session/page-services-room.ts'
import { browserSessionRoom } from '../browser-session/room.ts'
import { releasesRoom } from '../desktop-services/releases/room.ts'
import { desktopServicesRoom } from '../desktop-services/room.ts'
import { diagnosticsRoom } from '../diagnostics/room.ts'
import { pageEditorRoom } from '../files/page-editor/room.ts'
import { filesRoom } from '../files/room.ts'
import { guestBinders, sessionBinders } from '../guests/guest-binders.ts'
import { guestsRoom } from '../guests/room.ts'
import { noteCutOffPlacing, noteEarlierText } from '../notices/record.ts'
import { noticesRoom } from '../notices/room.ts'
import { permissionsRoom } from '../permissions/room.ts'
import { platformRoom } from '../platform/room.ts'
import { chatEnds, chatRemains } from '../projects/chats/trash-chat.ts'
import { projectsRoom } from '../projects/room.ts'
import { providersRoom } from '../providers/room.ts'
import type { Room } from '../room.ts'
import { officeRoom } from '../runtimes/office/room.ts'
import { runtimesRoom } from '../runtimes/room.ts'
import { skillsRoom } from '../runtimes/skills/room.ts'
import { shellRoom } from '../shell/room.ts'
import { spellingRoom } from '../spelling/room.ts'
import { createSpelling } from '../spelling/spelling.ts'
import { transcriptRoom } from '../transcript/room.ts'
import { servicesForAgentBrowser, isChatOfTabWorking } from './services/agent-browser.ts'
import { appViewRule } from './app-view-rule.ts'
import { drawingWindows, getDesktop, runningDesktop } from './desktop.ts'
import { moveProjectDrafts, returnProjectDrafts } from './drafts/drafts.ts'
import { keptState } from './kept-state/kept-state.ts'
import { servicesForPages } from './services/pages.ts'
import { RELEASE_MEDIA_URL, RELEASES_URL } from './launch/build.ts'
import { getUserDataDir } from './launch/user-data-folder.ts'
import { onceStarted } from './not-started.ts'
import { appRoom } from './room.ts'
import { setupRoom } from './setup/room.ts'
import { chatOperations } from './start/chat-operations.ts'
import { placingLeftovers } from './start/placing-leftovers.ts'
import { transcriptReads } from './start/transcript-reads.ts'
import { pathKey } from './workspaces/folder-checks/path-key.ts'
import { pagePartition, getBrowserSessionDir } from './workspaces/run.ts'

/**
 * The guests' room and the browser session's room both get this instance. With one each, what the
 * first switches for a page would be unknown to the second.
 */
const contentBlocking = createContentBlocking({
  folder: getUserDataDir,
  // A function instead of a value, so that each call reads the preference as it is then. A value
  // would stay what it was when this module loaded.
  isOn: () => workspacePreferences().get('blockAds'),
  lists: () => workspacePreferences().get('filterLists'),
  logger: logger.scope('content-blocking'),
})

/**
 * The desktop is looked up at each call. Before it runs there is none, and the result is then
 * undefined instead of an error.
 */
const spelling = createSpelling({ logger: logger.scope('spelling'), spellchecker: () => runningDesktop()?.capabilities.spellchecker })

/** When agents last worked in each page. The history uses it to tell their visits from the person's. */
const agentActivity = createActivity()

/**
 * All rooms of the app. The start, the quit and the router for windows go through this list. It is declared constant, so that the types of
 * all rooms' procedures are kept.
 */
export const ROOMS = [
  appRoom,
  setupRoom,
  desktopServicesRoom,
  releasesRoom({ address: RELEASES_URL, mediaLocation: RELEASE_MEDIA_URL }),
  diagnosticsRoom({ desktop: runningDesktop, userDataDir: getUserDataDir }),
  projectsRoom({ moveProjectDrafts, returnProjectDrafts }),
  platformRoom,
  noticesRoom,
  providersRoom,
  agentRoom,
  agentToolsRoom(chatOperations),
  skillsRoom,
  appsRoom,
  shellRoom,
  runtimesRoom,
  permissionsRoom,
  officeRoom,
  transcriptRoom(onceStarted(transcriptReads)),
  filesRoom({
    drawing: drawingWindows,
    leftovers: placingLeftovers(),
    pathKey,
    tellOfCutOff: noteCutOffPlacing,
    tellOfEarlierText: noteEarlierText,
    userDataDir: getUserDataDir,
    viewRule: appViewRule,
  }),
  guestsRoom({
    browserDir: getBrowserSessionDir,
    // The async wrapper hands on this one ability instead of the whole object, and turns a throw
    // into a rejected promise.
    contentBlocking: async (targetIds, on) => contentBlocking.contentBlocking(targetIds, on),
    desktop: getDesktop,
    guestCost: createGuestCosts().guestCost,
    groupOfTab: keptState.keptTabGroupOf,
    partition: pagePartition,
  }),
  pageEditorRoom({ leftovers: placingLeftovers(), viewRule: appViewRule }),
  agentBrowserRoom({ ...servicesForAgentBrowser, activity: agentActivity }),
  browserSessionRoom({
    browserDir: getBrowserSessionDir,
    contentBlocking,
    desktop: runningDesktop,
    isWorkedInNow: isChatOfTabWorking,
    viewRule: appViewRule,
    visits: { agentActivityAt: agentActivity.lastBrowserAgentActivity },
  }),
  pageServicesRoom({
    ...servicesForPages,
    browserDir: getBrowserSessionDir,
    desktop: runningDesktop,
    groupOfTab: keptState.keptTabGroupOf,
    partition: pagePartition,
    spelling,
    viewRule: appViewRule,
  }),
  spellingRoom(spelling),
] as const

/** Connects what the rooms give each other, before any of them starts. `own` is what the start itself provides. */
export function joinRooms(own: Room = {}): void {
  // `own` is treated like any other room below, so the start can add binders, holders or chat
  // endings too. It comes first, and the default adds nothing.
  const rooms: readonly Room[] = [own, ...ROOMS]
  // Each line gathers one optional field from all rooms into a single list, in the order of
  // `rooms`. A room without the field adds nothing. `flatMap` takes a lone function as well as an
  // array: the app's room has `holds: unsavedWords`, which becomes one entry, while an array of
  // two would become two.
  const gives = [
    chatEnds.from(rooms.flatMap(({ endsWithChat = [] }) => endsWithChat)),
    chatRemains.from(rooms.flatMap(({ removedWithChat = [] }) => removedWithChat)),
    guestBinders.from(rooms.flatMap(({ eachPage = [] }) => eachPage)),
    sessionBinders.from(rooms.flatMap(({ pageSession = [] }) => pageSession)),
    holders.from(rooms.flatMap(({ holds = [] }) => holds)),
  ]
  // The collected lists join as one more room, in the same call, so that rooms can need them like
  // any other service. This extra room also declares a need for two of its own lists,
  // `chatRemains` and `holders`.
  joinAll([...rooms, { gives, needs: [chatRemains, holders] }])
}
