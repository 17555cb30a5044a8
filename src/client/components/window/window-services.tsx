/*
 * Binds the window's components to the main process: calls, live queries and late-loaded parts are
 * gathered into service objects, and each goes down through a context of its own. What needs no
 * React state is built once at module level, so its identity holds for the life of the window.
 * What depends on skills, apps, sign-ins or debug pages is spread together with such a constant
 * inside a small component, memoized on just those values. `WindowServices` nests them all around
 * its children.
 */
import { useQuery } from '@tanstack/react-query'
import { getDefaultStore, useAtomValue } from 'jotai'
import { useMemo, type ReactNode } from 'react'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import type { MenuCommand } from '../../../shared/menus.ts'
import { tasksOfHref } from '../../../shared/screen-routes.ts'
import type { ChordId } from '../../../shared/window-chords.ts'
import { useCompletionPages } from '../../hooks/use-browser-history.ts'
import { useDeveloperMode } from '../../hooks/use-developer-mode.ts'
import { ComputersHoldingContext } from '../../hooks/use-computers-holding.ts'
import { SKILL_LIST_OPTIONS, SkillListContext } from '../../hooks/use-skills-by-name.ts'
import { createHostPathReads, HostPathsContext } from '../../hooks/use-host-paths.ts'
import { useSignInAgain } from '../../hooks/use-sign-in-again.ts'
import { FOLDER_GIVES } from '../../lib/folder-gives.ts'
import { useWatchedPlaces } from '../../lib/folders/computer-places.ts'
import { createPageTitles } from '../../lib/links/page-titles.ts'
import { CONNECT_NAMES, connectProviderOf, isSignInAccountType } from '../../lib/provider-connect/connect-providers.ts'
import { onDemand } from '../../lib/on-demand.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { sharedQueryClient } from '../../rpc/query-client.ts'
import { CommandMenuServicesContext, type CommandMenuServices, type MenuFile } from '../command-menu/services.ts'
import { ComposerServicesContext, type ComposerServices } from '../composer/composer-services.ts'
import { openLogin } from '../../atoms/login-modal.ts'
import { openSettings } from '../../atoms/settings-modal.ts'
import { late } from '../late.tsx'
import { LinkServicesContext, type LinkServices } from '../links/link-services.ts'
import { SkillMentionByName } from '../message-part/screen-link.tsx'
import { TranscriptServicesContext, type TranscriptServices } from '../transcript/contexts.ts'
import { ErrorServicesContext, type ErrorServices } from '../transcript/errors/error-services.ts'
import { toast } from '../ui/toast/index.ts'
import { appsBySlugAtom, useNamedApps } from './apps/apps-by-slug.ts'
import { KnownAppIcon } from './apps/known-app-icon.tsx'
import { MarkedAsks, useHasMarkedAsks } from './asks/marked-asks.tsx'
import { takeAsks } from './asks/taken-asks.ts'
import { ComputerPlacesContext } from './app-tabs/files-start.ts'
import { shownTabAtom } from './draft-context/left-out.ts'
import { noteSent } from './drafts/view-beside.ts'
import { lookAtAtom, lookTargetAt } from './look/look-at.ts'
import { FileTitlesContext, VolumesContext, type ReadFileTitles } from './file-tab-titles.ts'
import { offeredSkillsAtom } from './skills/offered-skills-atom.ts'
import { SignedInUser } from './signed-in-user.tsx'
import { ChatScreenServicesContext, type ChatScreenServices } from '../transcript/chat-screen/index.ts'

/**
 * An id that does not parse as a chat's is replaced by `WINDOW_ID`, so a screen that belongs to no
 * chat can still have its paths resolved. `computersHolding` below follows the same rule.
 */
const hostPaths = createHostPathReads(({ filePaths, id }) =>
  rpcClient.workspace.chats.files.hostPaths.call({ chatId: ChatIdSchema.safeParse(id).data ?? WINDOW_ID, filePaths }),
)

const computersHolding = ({ filePaths, id, namedIn }: { filePaths: string[]; id: string; namedIn: string }) =>
  rpcClient.workspace.chats.files.computersHolding.call({
    chatId: ChatIdSchema.safeParse(id).data ?? WINDOW_ID,
    filePaths,
    namedIn,
  })

/**
 * These functions run in event handlers as well as in renders, so they reach the atoms through the
 * default store instead of hooks. That holds only while the window's components use that same
 * store.
 */
const composerServices: ComposerServices = {
  // A plain read at the time of the call: the caller is not rendered again when the apps arrive
  // later, and gets undefined for a slug that is not known yet.
  appName: (slug) => getDefaultStore().get(appsBySlugAtom)[slug]?.name,
  Dictation: late(async () => (await import('../dictation/composer-dictation.tsx')).ComposerDictation),
  look: (item) => getDefaultStore().set(lookAtAtom, lookTargetAt(item)),
  // Marks the skill list as stale, so that a menu opened by a slash fetches it again instead of
  // showing only what was cached.
  onSlash: () => void sharedQueryClient.invalidateQueries({ queryKey: SKILL_LIST_OPTIONS.queryKey }),
  SkillMention: SkillMentionByName,
  missingPaths: async (paths) => (await rpcClient.files.missing.call({ paths })).missing,
  closedPaths: async (paths) => (await rpcClient.files.closed.call({ paths })).closed,
  // Gives undefined when the picker returns nothing, so callers have to take that as no choice
  // made.
  async chooseFolder() {
    const chosen = await rpcClient.utils.showFolderPicker.call({
      buttonLabel: 'Add',
      message: `Choose a folder. Tesselwick can ${FOLDER_GIVES}.`,
    })
    return chosen?.path
  },
}

/**
 * One shared empty list: a fresh `[]` in each render would look like a change to memos and effects
 * that depend on it.
 */
const NO_STEPS: readonly string[] = []
const useNextSteps = (chatId: ChatId): readonly string[] =>
  useQuery(liveOptions(rpcClient.workspace.chats.nextMessage.live)({ input: { id: chatId } })).data ?? NO_STEPS
const BesideReply = late(async () => (await import('./draft-context/beside-reply.tsx')).BesideReply)
/**
 * `shownTabAtom` holds a function from chat to tab, so the hook subscribes first and then asks for
 * its chat. Undefined where no tab is shown, where the tab is no screen, or where its address
 * names no task.
 */
function useShownTask(chatId: ChatId): string | undefined {
  const tab = useAtomValue(shownTabAtom)(chatId)
  return tab?.kind === 'screen' ? tasksOfHref(tab.href)?.task : undefined
}
/**
 * `hasMarkedAsks`, `nextSteps` and `shownTask` are hooks despite their names here. Whoever takes
 * them from the context has to call them in each render and in the same order, never behind a
 * condition.
 */
const chatScreenServices: ChatScreenServices = {
  BesideReply,
  hasMarkedAsks: useHasMarkedAsks,
  MarkedAsks,
  nextSteps: useNextSteps,
  onSent: noteSent,
  shownTask: useShownTask,
  takeMarkedAsks: (chatId) => takeAsks({ kind: 'chat', chatId }),
}

const listSkills = () => rpcClient.workspace.skill.list.call()
const KnownApps = late(async () => (await import('./apps/known-apps.tsx')).KnownApps)
const OfferedSkills = late(async () => (await import('./skills/offered-skills.tsx')).OfferedSkills)

/** Provides what writing chats and drafts needs. The skills and apps in the menus load after the window's first frame. */
function ChatScreenParts({ children }: { children: ReactNode }) {
  const skills = useAtomValue(offeredSkillsAtom)
  const apps = useNamedApps()
  // Adds the menu to the constant services. Apps without a title are left out here, while
  // `CommandMenuParts` lists them under their name.
  const services = useMemo((): ChatScreenServices => {
    return { ...chatScreenServices, menu: { apps: apps.filter(({ title }) => title !== undefined), skills } }
  }, [apps, skills])
  return (
    <SkillListContext value={listSkills}>
      <ChatScreenServicesContext value={services}>{children}</ChatScreenServicesContext>
      <OfferedSkills />
      <KnownApps />
    </SkillListContext>
  )
}

/**
 * Lacks `signInAgain`, which depends on the sign-ins in progress; `ErrorWays` adds it before the
 * object reaches the context.
 */
const errorServices: ErrorServices = {
  logIn: () => openLogin({ tesselwickOnly: true }),
  // With an id the settings open at that provider's row: `abc` gives the mark `provider:abc`.
  // Without one they open at the whole Providers page.
  openProviderSettings: (id) =>
    openSettings(id ? { kind: 'row', mark: `provider:${id}`, tab: 'Providers' } : { kind: 'page', tab: 'Providers' }),
  // Imported at the first use, so the window's start does not load it; `report` does the same.
  openSite: (url) => void import('../../hooks/open-files/open-outside.ts').then(({ openExternalLink }) => openExternalLink(url)),
  async report(failure) {
    const { sendFailure } = await import('./feedback-cards/send-failure.ts')
    return sendFailure(failure)
  },
}

/** Provides the actions for a failed reply. A sign-in that is still waiting in the browser can be cancelled where it was started. */
function ErrorWays({ children }: { children: ReactNode }) {
  const { cancel, signIn, waiting } = useSignInAgain()
  // `waiting` has to stay among the dependencies: it decides whether the action starts a sign-in
  // or cancels one, and an old object would go on offering the wrong one. An account type without
  // a sign-in gets undefined, so no action is offered.
  const services = useMemo((): ErrorServices => {
    const signInAgain: ErrorServices['signInAgain'] = (type, accountId) => {
      if (!isSignInAccountType(type)) return undefined
      return waiting(type)
        ? { label: 'Cancel sign-in', run: () => void cancel(type) }
        : { label: `Sign in to ${CONNECT_NAMES[connectProviderOf(type)]} again`, run: () => void signIn(type, accountId) }
    }
    return { ...errorServices, signInAgain }
  }, [cancel, signIn, waiting])
  return <ErrorServicesContext value={services}>{children}</ErrorServicesContext>
}

const transcriptServices: TranscriptServices = {
  cards: {
    connect_app: late(async () => (await import('./apps/card/live-connect-app-card.tsx')).LiveConnectAppCard),
    offer_feedback: late(async () => (await import('./feedback-cards/feedback-offer-card.tsx')).FeedbackOfferCard),
  },
  // The first argument holds the options and `onDone` is the second, so undefined has to keep the
  // first place.
  openLogin: (onDone) => openLogin(undefined, onDone),
}

const fileTitles: ReadFileTitles = (paths) => rpcClient.workspace.computer.titles.call({ paths: Array.from(paths) })

const linkServices: LinkServices = {
  appIcon: (slug) => <KnownAppIcon slug={slug} />,
  // A hook, since it runs a query: call it only while rendering. The answer never goes stale by
  // age, and null as well as a pending answer comes out as undefined.
  useMailApp: () => useQuery(rpcClient.problems.mailTarget.queryOptions({ staleTime: Infinity })).data ?? undefined,
  pageTitles: createPageTitles((url) => (signal) => rpcClient.history.live.title.call({ url }, { signal })),
}

/**
 * The most files that the command menu asks the history for.
 */
const FILES_FOUND = 200
/** The available commands can change, so load them each time the menu opens. */
const commandsNow = {
  ...rpcClient.appCommands.list.queryOptions(),
  refetchOnMount: 'always' as const,
  // A command without a chord stays in the list, because `undefined` is not in the set. Being at
  // module level, the function keeps its identity, so the query does not run it anew in each
  // render.
  select: (commands: readonly MenuCommand[]) => commands.filter(({ chord }) => !OF_KEYBOARD.has(chord)),
}
/**
 * Shared empties, as with `NO_STEPS`, so that a menu still waiting for data sees the same list in
 * each render.
 */
const NO_FILES: readonly MenuFile[] = []
const NO_COMMANDS: readonly MenuCommand[] = []
/** These commands apply to whatever has the focus, which during a search is the search field itself. */
const OF_KEYBOARD: ReadonlySet<ChordId | undefined> = new Set<ChordId>([
  'back',
  'commandMenu',
  'editPage',
  'find',
  'findNext',
  'findPrevious',
  'forward',
  'printPage',
  'reloadPage',
])

const commandMenuServices: CommandMenuServices = {
  usePages: useCompletionPages,
  // While `enabled` is false nothing is fetched, but files already in the cache are still
  // returned.
  useFiles: (enabled) =>
    useQuery({ ...liveOptions(rpcClient.history.live.files)({ input: { limit: FILES_FOUND } }), enabled }).data ?? NO_FILES,
  useCommands: () => useQuery(commandsNow).data ?? NO_COMMANDS,
  // Returns nothing to wait for; a failure shows up only as a toast.
  runCommand(id) {
    rpcClient.appCommands.run.call({ id }).catch((cause: unknown) => toast.error('Couldn’t do that', { cause }))
  },
  // A path that is missing or could not be looked up comes back with just its kind and a notice to
  // show. Any other result passes through unchanged.
  async locatePath(path, onSlow) {
    const { locateTypedPath, missedPathNotice } = await import('../../lib/typed-path/locate-typed-path.ts')
    const located = await locateTypedPath(path, { onSlow })
    return located.kind === 'missing' || located.kind === 'failed' ? { kind: located.kind, notice: missedPathNotice(located) } : located
  },
}

/**
 * Takes the developer mode as its switch. Until it yields the pages, `debugPages` is left out of
 * the services altogether instead of being set to undefined.
 */
const useDebugPages = onDemand(() => import('../../routes/debug/pages.ts'))

/** Lets the command menu find apps by name, including those that aren't connected yet. */
function CommandMenuParts({ children }: { children: ReactNode }) {
  const known = useNamedApps()
  const debug = useDebugPages(useDeveloperMode())
  const services = useMemo((): CommandMenuServices => {
    // The name stands in only for an undefined title: `{ name: 'notes' }` is listed as `notes`,
    // and with the title `Notes` as `Notes`.
    const apps = known.map(({ name, slug, title = name }) => ({ slug, name: title, icon: <KnownAppIcon className="size-4" slug={slug} /> }))
    const debugPages = debug && [...debug.debugNavigationRoutes, ...debug.componentPages]
    return { ...commandMenuServices, apps, ...(debugPages && { debugPages }) }
  }, [debug, known])
  return <CommandMenuServicesContext value={services}>{children}</CommandMenuServicesContext>
}

/**
 * Watches once and feeds two contexts, so pinned places and volumes come from the same state. Both
 * are undefined until there is one.
 */
function ComputerPlaces({ children }: { children: ReactNode }) {
  const places = useWatchedPlaces()
  return (
    <ComputerPlacesContext value={places?.pinned}>
      <VolumesContext value={places?.volumes}>{children}</VolumesContext>
    </ComputerPlacesContext>
  )
}

/** Provides the main process's services through contexts, so that each screen can also be rendered without it. */
export const WindowServices = ({ children }: { children: ReactNode }) => (
  <HostPathsContext value={hostPaths}>
    <ComputersHoldingContext value={computersHolding}>
      <ComputerPlaces>
        <FileTitlesContext value={fileTitles}>
          <ComposerServicesContext value={composerServices}>
            <ChatScreenParts>
              <ErrorWays>
                <TranscriptServicesContext value={transcriptServices}>
                  <CommandMenuParts>
                    <LinkServicesContext value={linkServices}>
                      <SignedInUser>{children}</SignedInUser>
                    </LinkServicesContext>
                  </CommandMenuParts>
                </TranscriptServicesContext>
              </ErrorWays>
            </ChatScreenParts>
          </ComposerServicesContext>
        </FileTitlesContext>
      </ComputerPlaces>
    </ComputersHoldingContext>
  </HostPathsContext>
)
