/*
 * Builds the services that composers, chats, links, failed replies and the command menu use, and
 * hands them down through nested contexts. What needs no React state is a module constant, so its
 * identity holds across renders. ChatScreenParts, ErrorWays and CommandMenuParts spread such a
 * constant and add what their hooks return, memoized so that readers re-render only when that
 * changes. Most calls end in rpcClient, while dictation, cards and other parts are imported when
 * they are needed.
 */
import { useQuery } from '@tanstack/react-query'
import { getDefaultStore, useAtomValue } from 'jotai'
import { useMemo, type ReactNode } from 'react'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import type { MenuCommand } from '../../shared/menus.ts'
import { tasksOfHref } from '../../shared/screen-routes.ts'
import type { ChordId } from '../../shared/window-chords.ts'
import { useCompletionPages } from '../common/pages/use-browser-history.ts'
import { useLivePreferences } from '../common/base/use-choice.ts'
import { useDeveloperMode } from '../common/base/use-developer-mode.ts'
import { ComputersHoldingContext } from '../common/files/use-computers-holding.ts'
import { SKILL_LIST_OPTIONS, SkillListContext } from '../features/chat/skills/use-skills-by-name.ts'
import { createHostPathReads, HostPathsContext } from '../common/files/use-host-paths.ts'
import { useSignInAgain } from '../common/providers/use-sign-in-again.ts'
import { FOLDER_GIVES } from '../common/files/folder-gives.ts'
import { useWatchedPlaces } from '../common/files/folders/computer-places.ts'
import { createPageTitles } from '../common/links/targets/page-titles.ts'
import { CONNECT_NAMES, connectProviderOf, isSignInAccountType } from '../common/providers/connect-providers.ts'
import { onDemand } from '../kit/tools/on-demand.ts'
import { liveOptions, rpcClient } from '../common/base/rpc/client.ts'
import { sharedQueryClient } from '../common/base/rpc/query-client.ts'
import { CommandMenuServicesContext, type CommandMenuServices, type MenuFile } from '../features/command-menu/services.ts'
import { ComposerServicesContext, type ComposerServices } from '../features/chat/composer/composer-services.ts'
import { openLogin } from '../common/modals/login-modal.ts'
import { openSettings } from '../common/modals/settings-modal.ts'
import { late } from '../kit/ui/late.tsx'
import { LinkServicesContext, type LinkServices } from '../common/links/link-services.ts'
import { SkillMentionByName } from '../features/chat/tool-cards/screen-link.tsx'
import { TranscriptServicesContext, type TranscriptServices } from '../common/chats/contexts.ts'
import { ErrorServicesContext, type ErrorServices } from '../features/chat/transcript/errors/error-services.ts'
import { toast } from '../kit/ui/toast/index.ts'
import { appsBySlugAtom, useNamedApps } from '../features/apps/apps-by-slug.ts'
import { KnownAppIcon } from '../features/apps/known-app-icon.tsx'
import { MarkedComments, useHasMarkedComments } from '../features/chat/comments/marked-comments.tsx'
import { takeComments } from '../features/chat/comments/taken-comments.ts'
import { ComputerPlacesContext } from '../common/tabs/app-tabs/files-start.ts'
import { shownTabAtom } from '../features/chat/draft-context/left-out.ts'
import { noteSent } from '../features/chat/drafts/view-beside.ts'
import { lookAtAtom, lookTargetAt } from '../features/files/quick-look/look-at.ts'
import { FileTitlesContext, VolumesContext, type ReadFileTitles } from '../common/tabs/file-tab-titles.ts'
import { offeredSkillsAtom } from '../features/chat/skills/offered-skills-atom.ts'
import { SignedInUser } from './rail/signed-in-user.tsx'
import { ChatScreenServicesContext, type ChatScreenServices } from '../features/chat/chat-screen/index.ts'

/**
 * An id that doesn't parse as a chat's falls back to WINDOW_ID instead of failing, so paths can
 * also be looked up outside a chat. computersHolding does the same.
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

/** After this many messages, composers no longer say how to make a new line. */
const MESSAGES_WITH_HINT = 10
// If it can't be noted, composers go on saying how.
const newLineHint = {
  noteNewLine: () => void rpcClient.preferences.noteNewLine.call().catch(() => {}),
  noteSent: () => void rpcClient.preferences.noteSentWithNewLineHint.call().catch(() => {}),
}

const composerServices: ComposerServices = {
  // Reads the store at the moment of the call and doesn't subscribe, so a caller isn't re-rendered
  // when the apps change. An unknown slug gives undefined.
  appName: (slug) => getDefaultStore().get(appsBySlugAtom)[slug]?.name,
  Dictation: late(async () => (await import('../features/chat/dictation/composer-dictation.tsx')).ComposerDictation),
  look: (item) => getDefaultStore().set(lookAtAtom, lookTargetAt(item)),
  // Marks the cached skill list as stale, so a list in use is fetched again when someone types a
  // slash.
  onSlash: () => void sharedQueryClient.invalidateQueries({ queryKey: SKILL_LIST_OPTIONS.queryKey }),
  SkillMention: SkillMentionByName,
  missingPaths: async (paths) => (await rpcClient.files.missing.call({ paths })).missing,
  closedPaths: async (paths) => (await rpcClient.files.closed.call({ paths })).closed,
  useNewLineHint() {
    const preferences = useLivePreferences()
    // Nothing shows until the preferences have loaded, nor after a new line was ever made. With a
    // limit of 10, the hint still shows after 9 noted messages and is gone after 10.
    const isShown = preferences && !preferences.hasMadeNewLine && preferences.sentWithNewLineHint < MESSAGES_WITH_HINT
    return isShown ? newLineHint : undefined
  },
  async chooseFolder() {
    const chosen = await rpcClient.utils.showFolderPicker.call({
      buttonLabel: 'Add',
      message: `Choose a folder. Tesselwick can ${FOLDER_GIVES}.`,
    })
    // A picker closed without a choice yields undefined.
    return chosen?.path
  },
}

/**
 * One shared empty list, because a new [] on each render would look like a change to memos and
 * effects that depend on it.
 */
const NO_STEPS: readonly string[] = []
const useNextSteps = (chatId: ChatId): readonly string[] =>
  useQuery(liveOptions(rpcClient.workspace.chats.nextMessage.live)({ input: { id: chatId } })).data ?? NO_STEPS
const BesideReply = late(async () => (await import('../features/chat/draft-context/beside-reply.tsx')).BesideReply)
function useShownTask(chatId: ChatId): string | undefined {
  // The atom holds a function from a chat to its shown tab. Only a screen tab whose address names
  // a task gives a result.
  const tab = useAtomValue(shownTabAtom)(chatId)
  return tab?.kind === 'screen' ? tasksOfHref(tab.href)?.task : undefined
}
/**
 * hasMarkedAsks, nextSteps and shownTask hold hooks, although their names don't say so. Call them
 * during render and never conditionally. The menu is missing here because ChatScreenParts adds it.
 */
const chatScreenServices: ChatScreenServices = {
  BesideReply,
  hasMarkedAsks: useHasMarkedComments,
  MarkedComments,
  nextSteps: useNextSteps,
  onSent: noteSent,
  shownTask: useShownTask,
  takeMarkedAsks: (chatId) => takeComments({ kind: 'chat', chatId }),
}

const listSkills = () => rpcClient.workspace.skill.list.call()
const KnownApps = late(async () => (await import('../features/apps/known-apps.tsx')).KnownApps)
const OfferedSkills = late(async () => (await import('../features/chat/skills/offered-skills.tsx')).OfferedSkills)

/** Provides what writing chats and drafts needs. The skills and apps in the menus load after the window's first frame. */
function ChatScreenParts({ children }: { children: ReactNode }) {
  const skills = useAtomValue(offeredSkillsAtom)
  const apps = useNamedApps()
  const services = useMemo((): ChatScreenServices => {
    // Apps without a title are left out of this menu, whereas the command menu falls back to their
    // name.
    return { ...chatScreenServices, menu: { apps: apps.filter(({ title }) => title !== undefined), skills } }
  }, [apps, skills])
  // OfferedSkills and KnownApps sit beside the children: they can read SkillListContext but not
  // ChatScreenServicesContext.
  return (
    <SkillListContext value={listSkills}>
      <ChatScreenServicesContext value={services}>{children}</ChatScreenServicesContext>
      <OfferedSkills />
      <KnownApps />
    </SkillListContext>
  )
}

/**
 * The part that needs no hooks. ErrorWays adds signInAgain, which depends on the sign-ins now
 * waiting.
 */
const errorServices: ErrorServices = {
  logIn: () => openLogin({ tesselwickOnly: true }),
  // With an id such as abc, the settings open at the row marked provider:abc; without one, at the
  // top of the Providers page.
  openProviderSettings: (id) =>
    openSettings(id ? { kind: 'row', mark: `provider:${id}`, tab: 'Providers' } : { kind: 'page', tab: 'Providers' }),
  openSite: (url) => void import('../common/files/open/open-outside.ts').then(({ openExternalLink }) => openExternalLink(url)),
  async report(failure) {
    const { sendFailure } = await import('../features/chat/feedback-cards/send-failure.ts')
    return sendFailure(failure)
  },
}

/** Provides the actions for a failed reply. A sign-in that is still waiting in the browser can be cancelled where it was started. */
function ErrorWays({ children }: { children: ReactNode }) {
  const { cancel, signIn, waiting } = useSignInAgain()
  const services = useMemo((): ErrorServices => {
    const signInAgain: ErrorServices['signInAgain'] = (type, accountId) => {
      // Other account types have no sign-in to repeat, so no action is offered for them.
      if (!isSignInAccountType(type)) return undefined
      // The same place offers either to cancel or to start. Since waiting is a dependency of the
      // memo, the label switches when a sign-in begins or ends.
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
    choose: late(async () => (await import('../features/chat/tool-cards/live-question-card.tsx')).LiveQuestionCard),
    connect_app: late(async () => (await import('../features/chat/tool-cards/apps/live-connect-app-card.tsx')).LiveConnectAppCard),
    offer_feedback: late(async () => (await import('../features/chat/feedback-cards/feedback-offer-card.tsx')).FeedbackOfferCard),
  },
  // onDone is the second argument; passed first, it would be taken for the options.
  openLogin: (onDone) => openLogin(undefined, onDone),
}

/**
 * The call needs a plain array, and Array.from makes one from whatever iterable the reader passes.
 */
const fileTitles: ReadFileTitles = (paths) => rpcClient.workspace.computer.titles.call({ paths: Array.from(paths) })

const linkServices: LinkServices = {
  appIcon: (slug) => <KnownAppIcon slug={slug} />,
  // The answer never goes stale, so the mail app is not asked for again while it is cached. A null
  // result becomes undefined.
  useMailApp: () => useQuery(rpcClient.problems.mailTarget.queryOptions({ staleTime: Infinity })).data ?? undefined,
  pageTitles: createPageTitles((url) => (signal) => rpcClient.history.live.title.call({ url }, { signal })),
}

const FILES_FOUND = 200
/** The available commands can change, so load them each time the menu opens. */
const commandsNow = {
  ...rpcClient.appCommands.list.queryOptions(),
  refetchOnMount: 'always' as const,
  // A command without a chord stays, because the set doesn't contain undefined. One with the chord
  // find is dropped.
  select: (commands: readonly MenuCommand[]) => commands.filter(({ chord }) => !OF_KEYBOARD.has(chord)),
}
/**
 * Constants for the same reason as NO_STEPS: the menu gets an unchanged list while a query has no
 * data.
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
  // While enabled is false nothing is fetched, and the result is what the cache holds or NO_FILES.
  useFiles: (enabled) =>
    useQuery({ ...liveOptions(rpcClient.history.live.files)({ input: { limit: FILES_FOUND } }), enabled }).data ?? NO_FILES,
  useCommands: () => useQuery(commandsNow).data ?? NO_COMMANDS,
  runCommand(id) {
    // The menu doesn't wait for the command, so a failure can only be told in a toast.
    rpcClient.appCommands.run.call({ id }).catch((cause: unknown) => toast.error('Couldn’t do that', { cause }))
  },
  async locatePath(path, onSlow) {
    const { locateToOpen, missedPathNotice } = await import('../common/files/typed-path/locate-typed-path.ts')
    const located = await locateToOpen(path, { onSlow })
    // Only a missing path and a failed lookup are turned into a notice to show. Other results pass
    // through unchanged for the caller to open.
    return located.kind === 'missing' || located.kind === 'failed' ? { kind: located.kind, notice: missedPathNotice(located) } : located
  },
}

const useDebugPages = onDemand(() => import('../screens/debug/pages.ts'))

/** Lets the command menu find apps by name, including those that aren't connected yet. */
function CommandMenuParts({ children }: { children: ReactNode }) {
  const known = useNamedApps()
  const debug = useDebugPages(useDeveloperMode())
  const services = useMemo((): CommandMenuServices => {
    // An app without a title is listed under its name, so that it can still be found.
    const apps = known.map(({ name, slug, title = name }) => ({ slug, name: title, icon: <KnownAppIcon className="size-4" slug={slug} /> }))
    const debugPages = debug && [...debug.debugNavigationRoutes, ...debug.componentPages]
    // Without debug pages the key is left out altogether, not set to undefined.
    return { ...commandMenuServices, apps, ...(debugPages && { debugPages }) }
  }, [debug, known])
  return <CommandMenuServicesContext value={services}>{children}</CommandMenuServicesContext>
}

/**
 * Watches the computer's places once for everything below and splits them into two contexts. Both
 * hold undefined until the places are known.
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
