import { followMoves } from '../files/actions/path-followers.ts'
import type { ViewRule } from '../files/view-rule.ts'
import type { Room } from '../room.ts'
import { openHistoryStore, type HistoryStore } from './history-store.ts'
import { createLinkTitles } from './link-titles.ts'
import { createHistoryProcedures } from './procedures.ts'

type FromAbove = {
  /** Where this computer keeps the workspace's browser data. */
  browserDir: () => string
  /** Which files the app shows. */
  viewRule: () => ViewRule
}

/** What the person visited and opened, as this computer remembers it. */
export function browserSessionRoom({ browserDir, viewRule }: FromAbove) {
  let store: HistoryStore | undefined
  const getHistoryStore = () => (store ??= openHistoryStore(browserDir()))
  return {
    procedures: { history: createHistoryProcedures(getHistoryStore, viewRule) },
    opens(config) {
      config.lookUpSentLinkTitles = createLinkTitles(getHistoryStore)
    },
    follows: () => followMoves((from, to) => getHistoryStore().moveFiles(from, to)),
  } satisfies Room
}
