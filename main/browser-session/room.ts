import { captureFor } from '../base/capture-exception.ts'
import { followPlaces } from '../base/files/moves.ts'
import { logger } from '../base/logger.ts'
import { publisher } from '../base/publisher.ts'
import { workspaceBrowser } from '../base/workspace-config.ts'
import { thisDisk } from '../files/disk/disk.ts'
import type { ViewRule } from '../files/view-rule.ts'
import type { Room } from '../room.ts'
import type { ContentBlocking } from './content-blocking/content-blocking.ts'
import { createExtensionProcedures } from './extensions/procedures.ts'
import { createRunningExtensions, type ExtensionsServices } from './extensions/start.ts'
import { answerStorePage } from './extensions/answer-store-page.ts'
import { createExtensionTabs } from './extensions/tabs/extension-tabs.ts'
import { reloadOpenTabsFor, type OpenTabsServices } from './extensions/tabs/reload-open-tabs.ts'
import { confineLocalPagesToTheirFolder } from './guest-security/confine-local-pages.ts'
import { followGuest } from './history/follow-guest.ts'
import { openHistoryStore, type HistoryStore } from './history/history-store.ts'
import { createLinkTitles } from './history/link-titles.ts'
import { createHistoryProcedures } from './history/procedures.ts'
import { createHistoryRecording, type HistoryRecordingServices } from './history/record-history.ts'
import { createPlainSites } from './links/plain-sites.ts'
import { createSearchSuggestions } from './search-suggestions.ts'
import { applyStandardUserAgent, refusePasskeys } from './session-policy/session-policy.ts'

type RoomServices = OpenTabsServices & {
  contentBlocking: ContentBlocking
  /** Where this computer stores the workspace's browser data. */
  browserDir: () => string
  desktop: ExtensionsServices['desktop']
  /** The rule for which files the app shows. */
  viewRule: () => ViewRule
  /** What other rooms know about visits: who made them, and which belong to a sign-in to the app itself. */
  visits?: Omit<HistoryRecordingServices, 'store'>
}

const capture = captureFor('browser-session')

/** The person's browsing on this computer: pages, history, site data and extensions. */
export function browserSessionRoom({ browserDir, contentBlocking, desktop, isWorkedInNow, viewRule, visits }: RoomServices) {
  let store: HistoryStore | undefined
  const getHistoryStore = () => (store ??= openHistoryStore(browserDir()))
  const recording = createHistoryRecording({ ...visits, store: getHistoryStore })
  const plainSites = createPlainSites({
    load: async (targetId, address) => {
      recording.noteTypedPage(address)
      await workspaceBrowser().loadPage(targetId, address)
    },
  })
  const extensionTabs = createExtensionTabs({ browser: workspaceBrowser })
  const extensions = createRunningExtensions({
    browserDir,
    desktop,
    onAllowed: (extension, manifest) => void reloadOpenTabsFor(extension, manifest, { isWorkedInNow }).catch(capture),
    tabs: extensionTabs,
  })
  return {
    procedures: {
      browser: { searchSuggestions: createSearchSuggestions({ logger: logger.scope('search-suggestions') }) },
      browserExtensions: createExtensionProcedures(extensions),
      history: createHistoryProcedures({
        noteTypedPage(url, { isSchemeGuessed }) {
          recording.noteTypedPage(url)
          if (isSchemeGuessed) plainSites.noteGuessed(url)
        },
        store: getHistoryStore,
        viewRule,
      }),
    },
    opens(config) {
      config.lookUpSentLinkTitles = createLinkTitles(getHistoryStore)
      config.openings = {
        personHistory: (span) => getHistoryStore().personHistory(span),
        removeOpenings: (openings) => getHistoryStore().removeOpenings(openings),
        clear(since) {
          getHistoryStore().clear(since)
          getHistoryStore().clearFileOpens(since)
        },
      }
    },
    eachPage: [
      (bound) => followGuest(recording, bound),
      ({ guest }) => void guest.on('started', contentBlocking.pageStarted),
      (bound) => plainSites.watchGuest(bound),
      extensionTabs.registerExtensionTab,
    ],
    pageSession(session) {
      const browser = desktop()?.browser
      if (browser) applyStandardUserAgent(session, browser)
      confineLocalPagesToTheirFolder(session, { disk: thisDisk, viewRule })
      contentBlocking.enableContentBlocking(session)
      refusePasskeys(session)
      answerStorePage(session, extensions)
    },
    follows() {
      const ends = [
        followPlaces((from, to) => {
          getHistoryStore().moveFiles(from, to)
          getHistoryStore().movePages({ from, to })
        }),
        publisher.subscribe('preferences.updated', contentBlocking.settingChanged),
        extensions.startBrowserExtensions(),
      ]
      return () => ends.forEach((end) => end())
    },
  } satisfies Room
}
