import type { DecisionBody, DecisionResponse } from '../../../../../main/providers/decision/ask-decision-model.ts'
import type { SettingsEntry } from '../../../common/settings/settings-index.ts'

// Finds settings by the meaning of a search, even if neither they nor their page contain its words.

const MEANINGFUL = 'meaningful'
const MEANINGFUL_AT_LEAST = 0.5
const FITS_AT_LEAST = 0.7
const MOST = 6

/**
 * One plain-text question per candidate. With structured questions, one of the decision models gives the same answer for all candidates.
 */
export const questionsFor = (candidates: readonly SettingsEntry[]): DecisionBody['questions'] => ({
  [MEANINGFUL]: {
    type: 'noul',
    instructions:
      "Does the search in the state name a setting, feature, or thing someone could look for in an app's settings, rather than random keystrokes or filler?",
  },
  ...Object.fromEntries(
    candidates.map(({ detail, tab, title }, index) => [
      String(index),
      {
        type: 'noul' as const,
        instructions: `Is "${title}"${detail ? ` (${detail})` : ''} on the ${tab} page of the app's settings what the search in the state is looking for?`,
      },
    ]),
  ),
})

/** The candidates that fit according to the answer, best first. */
export function fitting({ answers }: Pick<DecisionResponse, 'answers'>, candidates: readonly SettingsEntry[]): SettingsEntry[] {
  const sureness = (key: string) => answers[key]?.noul ?? 0
  if (sureness(MEANINGFUL) < MEANINGFUL_AT_LEAST) return []
  return candidates
    .map((entry, index) => ({ entry, fit: sureness(String(index)) }))
    .filter(({ fit }) => fit >= FITS_AT_LEAST)
    .toSorted((one, other) => other.fit - one.fit)
    .slice(0, MOST)
    .map(({ entry }) => entry)
}
