/*
 * Lists the tabs and states of the notices page as plain data, apart from the components that draw
 * them. Each tab has a table from ids to words or back, and these are turned into states of one
 * shape and joined into one list. The drawing code filters that list by tab or uses the tables'
 * keys as types, so ids have to match on both sides. The scenarios are imported only as a type,
 * which loads nothing at run time.
 */
import type { modelStatusScenarios } from '../../../common/models/notice/model-status-scenarios.ts'

type Scenario = keyof typeof modelStatusScenarios
type State = { id: string; label: string; tab: string }
export type ModelNoticeState = State & { scenario: Scenario }

export const noticesTabs = [
  { id: 'model-notices', label: 'Model notices' },
  { id: 'error-card', label: 'Error cards' },
  { id: 'toasts', label: 'Toasts' },
  { id: 'alerts', label: 'Alerts' },
] as const
/**
 * The union of the four ids above, so a misspelt tab fails the type check.
 */
type NoticesTab = (typeof noticesTabs)[number]['id']

/** The possible states of a chat's model in the page's order, with their ids. */
const MODEL_NOTICES: Readonly<Record<Scenario, string>> = {
  'asking the providers': 'asking',
  ready: 'ready',
  'another connection of its kind has it': 'movable',
  'another connection of its kind has it, in a new chat': 'movable-new',
  'another connection may continue': 'continued',
  'started on another computer': 'from-elsewhere',
  'a newer release': 'newer',
  'turned off': 'off',
  dropped: 'dropped',
  'signed out of its account': 'signed-out',
  'account not connected': 'no-account',
  'account turned off': 'account-off',
  'logged out of Tesselwick': 'logged-out',
  'key removed': 'key-removed',
  'key removed, Auto is left': 'key-removed-auto',
  'key removed, others are left': 'key-removed-others',
  'the only key removed': 'only-key-removed',
  'its provider refuses': 'refused',
  'the lists did not come': 'lists-failed',
  'none chosen': 'none-chosen',
  'none chosen, the only provider refuses': 'none-chosen-refused',
  'none chosen, no list came': 'none-chosen-no-list',
  'no models': 'no-models',
}
const capitalized = (words: string) => words.charAt(0).toUpperCase() + words.slice(1)

/**
 * Object.entries keeps the order in which these keys are written, so the table's order is that of
 * the page. It types keys as strings, hence the cast. The entry 'turned off': 'off' gives the id
 * "off" and the label "Turned off".
 */
export const modelNoticeStates: readonly ModelNoticeState[] = Object.entries(MODEL_NOTICES).map(([scenario, id]) => ({
  id,
  label: capitalized(scenario),
  scenario: scenario as Scenario,
  tab: 'model-notices',
}))

/**
 * The keys are the ids by which an address requests a state, and the values are the headings.
 */
export const ERROR_CARDS = {
  'screen-failed': 'A screen failed',
  'failed-with-code': 'The system said no',
  'several-errors': 'Several errors at once',
  'text-thrown': 'No error, only words',
  'page-not-found': 'Nothing at the address',
  'window-failed': 'The whole window failed',
} as const
export const TOASTS = {
  'message-not-sent': 'A message was not sent',
  'no-model-chosen': 'No model is chosen',
  'edits-merged': 'Two edits of one line',
  'changes-not-saved': 'Changes were not saved',
  'nothing-copied': 'Nothing was copied',
  'taken-back': 'Something to take back',
  'long-work': 'Work that goes on',
} as const
/**
 * From 'long-work': 'Work that goes on' in the tab "toasts", this makes a state with that id,
 * label and tab.
 */
const inTab = (tab: NoticesTab, labels: Readonly<Record<string, string>>): State[] =>
  Object.entries(labels).map(([id, label]) => ({ id, label, tab }))

export const noticesStates: readonly State[] = [
  ...modelNoticeStates,
  ...inTab('error-card', ERROR_CARDS),
  ...inTab('toasts', TOASTS),
  ...inTab('alerts', { 'contact-error-retry': 'Contact error alert' }),
]

/**
 * Keeps the list's order. The result's type has no scenario, so the model notices are drawn from
 * modelNoticeStates instead.
 */
export const noticesStatesOn = (tab: NoticesTab): readonly State[] => noticesStates.filter((state) => state.tab === tab)
