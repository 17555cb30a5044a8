/*
 * Turns a typed query into a list of matching settings in two stages. The entries are put together
 * from pages, settings, feature flags and connected providers, then matched by their words. Only
 * if that finds nothing, and the search has at least four characters, is a decision model asked
 * which entries fit, once typing has paused. The same `asked` list must go into both the questions
 * and the reading of the answer, since answers are keyed by position in it.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { providerDisplayNames } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { useEffect, useMemo, useState } from 'react'
import { useCanSignInTo } from '../../../common/providers/use-platform.ts'
import { FEATURE_METADATA, FEATURE_NAMES } from '../../../../shared/feature-flags.ts'
import { useDeveloperMode } from '../../../common/base/use-developer-mode.ts'
import { useDecision, useDecisionModelAvailable } from '../../../common/chats/use-decision.ts'
import { SETTINGS_INDEX, type SettingsEntry } from '../../../common/settings/settings-index.ts'
import type { SettingsTab } from '../../../common/settings/settings-tabs.ts'
import { matchSettings, type SettingsMatch } from '../../../common/settings/settings-links.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { fitting, questionsFor } from './meaning.ts'
import { matchOtherWords } from './other-words.ts'

/** Shorter searches are probably incomplete words. */
const MEANING_MIN_LENGTH = 4
/** The most candidates for one request, which also contains a question about the search itself. */
const MOST_ASKED = 39
/**
 * Each change of the search restarts this wait, so a request isn't sent for every letter.
 */
const DEBOUNCE_MS = 500
const ACTIVITY = { purpose: 'settings-search', surface: 'settings' }
/**
 * One shared empty list, so that memos depending on it don't see a new value on each render.
 */
const NONE: readonly SettingsEntry[] = []
/**
 * The prefix keeps these ids apart from those of ordinary settings.
 */
const FLAGS = FEATURE_NAMES.map((feature): SettingsEntry => {
  const { description: detail, title } = FEATURE_METADATA[feature]
  return { detail, developerOnly: true, id: `feature:${feature}`, tab: 'Developer', title }
})

/** Searches Settings on the given pages. First looks for the words and, if that finds nothing, for their meaning. */
export function useSettingsSearch({ query, tabs }: { query: string; tabs: readonly SettingsTab[] }): {
  matches: readonly SettingsMatch[]
  isLooking: boolean
} {
  const search = query.trim()
  const entries = useSettingsEntries({ active: search !== '', tabs })
  const byWords = useMemo(() => matchWords(entries, search), [entries, search])
  const { entries: byMeaning, isLooking } = useMeaningFallback({
    active: byWords.length === 0 && search.length >= MEANING_MIN_LENGTH,
    checkAvailable: search !== '',
    candidates: entries,
    search,
  })
  const matches = useMemo(() => (byWords.length ? byWords : byMeaning.map((entry) => ({ entry }))), [byMeaning, byWords])
  return { matches, isLooking }
}

/** Matches by other words come after those by the settings' own text. */
function matchWords(entries: readonly SettingsEntry[], search: string): SettingsMatch[] {
  if (!search) return []
  const named = matchSettings(entries, search)
  const found = new Set(named.map(({ entry }) => entry))
  // Compares entries by identity, which works as long as both matchers return the objects they
  // were given. An entry found both ways stays at its earlier position.
  const others = matchOtherWords(entries, search).filter((entry) => !found.has(entry))
  return [...named, ...others.map((entry) => ({ entry }))]
}

/** Everything that can be found while there is a search, in the order of the pages. */
function useSettingsEntries({ active, tabs }: { active: boolean; tabs: readonly SettingsTab[] }): readonly SettingsEntry[] {
  const isDeveloperMode = useDeveloperMode()
  const canSignInTo = useCanSignInTo()
  const live = liveOptions(rpcClient.providerConfig.live.list)()
  // `skipToken` has to come after the spread to replace the real query function. It keeps the
  // provider list from being fetched while there is no search.
  const { data: providers } = useQuery({ ...live, ...(!active && { queryFn: skipToken }) })
  return useMemo(() => {
    if (!active) return NONE
    const pages = tabs.map((tab): SettingsEntry => ({ id: `page:${tab}`, page: true, tab, title: tab }))
    const connections = (providers ?? []).map(({ displayName, id, type }): SettingsEntry => {
      // A type without a display name is shown as it is, and a connection without a name of its
      // own takes the kind as its title.
      const kind = providerDisplayNames[type] ?? type
      return { detail: kind, id: `provider:${id}`, tab: 'Providers', title: displayName || kind }
    })
    // Connected accounts are included as providers already.
    const connected = new Set<string>(providers?.map(({ type }) => type))
    // A row is dropped if its id equals the type of a connected provider.
    const rows = [...SETTINGS_INDEX, ...FLAGS].filter(
      ({ developerOnly, id, needs }) => (!developerOnly || isDeveloperMode) && (!needs || canSignInTo(needs)) && !connected.has(id),
    )
    // Settings come from all pages, so those on pages that aren't offered are removed here.
    return [...pages, ...rows, ...connections].filter(({ tab }) => tabs.includes(tab))
  }, [active, canSignInTo, isDeveloperMode, providers, tabs])
}

type Meaning = {
  active: boolean
  /** Set while the person is still typing, to check early whether a model is available. */
  checkAvailable: boolean
  candidates: readonly SettingsEntry[]
  search: string
}

function useMeaningFallback({ active, candidates, checkAvailable, search }: Meaning): {
  entries: readonly SettingsEntry[]
  isLooking: boolean
} {
  // Checked from the first character on, although `active` needs four, so the result may be there
  // by the time it counts.
  const available = useDecisionModelAvailable(checkAvailable)
  const [settled, setSettled] = useState('')
  useEffect(() => {
    const timer = setTimeout(() => setSettled(search), DEBOUNCE_MS)
    return () => clearTimeout(timer)
  }, [search])
  // Takes the first 39 after leaving out pages. Connections come last in the list, so they are the
  // first to be cut.
  const asked = useMemo(() => candidates.filter(({ page }) => !page).slice(0, MOST_ASKED), [candidates])
  // False from a change of the search until the timer has run, which keeps an answer to the
  // previous search from being used for the new one.
  const isSettled = settled === search
  const ask = useMemo(
    () => (active && isSettled && asked.length ? { questions: questionsFor(asked), state: { search: settled } } : undefined),
    [active, asked, isSettled, settled],
  )
  // The candidates are part of the key because the same search can have another answer once
  // providers or developer mode change the list.
  const { answer, isAsking } = useDecision(ask, {
    activity: ACTIVITY,
    queryKey: ['settings-search', settled, asked.map(({ id, title }) => `${id} ${title}`)],
  })
  const entries = useMemo(() => (ask && answer && !isAsking ? fitting(answer, asked) : NONE), [answer, ask, asked, isAsking])
  // Counts the wait before the request as looking too, so the page doesn't briefly claim that
  // nothing was found. While it isn't known whether a model is available, this stays false.
  return { entries, isLooking: active && available === true && asked.length > 0 && (!isSettled || isAsking) }
}
