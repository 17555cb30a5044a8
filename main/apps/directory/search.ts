import { APP_CATEGORIES } from '../../../src/shared/apps/categories.ts'
import type { DecisionBody, DecisionResponse } from '../../providers/decision/ask-decision-model.ts'
import { APP_FAMILIES, type AppCatalogEntry } from './entry.ts'

/** The services that match the typed words, likeliest first. Without words, all of them, most used first. */
export function searchDirectory(entries: readonly AppCatalogEntry[], typed: string): AppCatalogEntry[] {
  const query = typed.trim().toLowerCase()
  const words = query.split(/\s+/).filter(Boolean)
  return entries
    .filter((entry) => words.every((word) => haystackOf(entry).includes(word)))
    .map((entry) => ({ entry, tier: query ? matchTier(entry, query) : 1 }))
    .filter(({ entry, tier }) => entry.tier !== 'hidden' || tier === 0)
    .toSorted((one, other) => one.tier - other.tier || other.entry.use - one.entry.use)
    .map(({ entry }) => entry)
}

const labelOf = ({ family = '' }: AppCatalogEntry) => (Object.hasOwn(APP_FAMILIES, family) ? APP_FAMILIES[family] : '').toLowerCase()
const categoryOf = ({ category }: AppCatalogEntry) => APP_CATEGORIES.find(({ id }) => id === category)?.label ?? ''

function haystackOf(entry: AppCatalogEntry) {
  const { aliases = [], domain, name, slug, tagline } = entry
  return [slug, name, domain, tagline, ...aliases, labelOf(entry), categoryOf(entry)].join(' ').toLowerCase()
}

/** How well the query names a service: 0 is an exact name, 4 a mention. */
function matchTier(entry: AppCatalogEntry, needle: string): number {
  const [slug, name, domain, ...aliases] = [entry.slug, entry.name, entry.domain, ...(entry.aliases ?? [])].map((text) =>
    text.toLowerCase(),
  )
  const site = domain.split('.', 1)[0]
  const family = labelOf(entry)
  if ([slug, name, site, domain, ...aliases].includes(needle)) return 0
  if (family === needle || [slug, name, site, ...aliases].some((text) => text.startsWith(needle))) return 1
  if ([name, slug.replaceAll('-', ' '), ...aliases].some((text) => containsWord(text, needle))) return 2
  return [slug, name, site].some((text) => text.includes(needle)) ? 3 : 4
}

function containsWord(text: string, needle: string): boolean {
  for (let at = text.indexOf(needle); at !== -1; at = text.indexOf(needle, at + 1))
    if (![text[at - 1], text[at + needle.length]].some((beside) => /[a-z\d]/.test(beside ?? ''))) return true
  return false
}

/** The question for a decision model about which services are meant. Asked when the search finds none. */
export const appMeaningRequest = (query: string, entries: readonly AppCatalogEntry[]): DecisionBody => ({
  questions: Object.fromEntries(
    entries
      .filter(({ tier }) => tier !== 'hidden')
      .map((entry) => [
        entry.slug,
        {
          type: 'noul' as const,
          instructions: `Would ${describeForMeaning(entry)} be a useful result for what the person typed into an app directory's search box?`,
          criteria: {
            true: 'It is a service the person could be looking for, by name or by what it does',
            false: 'It does not fit what they typed',
          },
        },
      ]),
  ),
  state: { query },
})

const describeForMeaning = ({ name, tagline }: AppCatalogEntry) => `${name} (${tagline.replace(/\.$/, '')})`

const MEANT_AT_LEAST = 0.5
/** A service that is much less likely than the best one isn't included. */
const MEANT_WITHIN = 0.3
const MEANT_SHOWN = 5

/** The slugs of the services that the model considers meant, likeliest first. */
export function pickMeant(answers: DecisionResponse['answers'] = {}): string[] {
  const meant = Object.entries(answers)
    .flatMap(([slug, { noul }]) => (noul === undefined ? [] : [{ slug, noul }]))
    .toSorted((one, other) => other.noul - one.noul)
  const least = Math.max(MEANT_AT_LEAST, (meant[0]?.noul ?? 0) - MEANT_WITHIN)
  return meant
    .filter(({ noul }) => noul >= least)
    .slice(0, MEANT_SHOWN)
    .map(({ slug }) => slug)
}
