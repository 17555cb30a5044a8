import type { AIGatewayModel } from './model.ts'
import { OUR_MODELS } from './our-models.ts'

/** A model's place in a release order, read from its canonical id. */
export type ModelRelease = {
  /** Compared as a decimal number: Grok 4.3 came after 4.20. */
  version: number
  /** A build number or date written after the version. */
  build?: number
  family: string
  /** How many qualifiers the id has, such as those of previews and serving variants. */
  qualifierCount: number
  /** The model line. Only releases of the same line can be compared. */
  series: string
}

/** Optional letters, then a number. Sizes (`120b`), dates (`2506`) and months (`08`) aren't versions. */
const VERSION_SEGMENT = /^([a-z]*)((?:0|[1-9]\d{0,2})(?:\.\d+)*)$/i
const BUILD_SEGMENT = /^\d+$/
const QUALIFIER_SEGMENTS = new Set(['alpha', 'beta', 'exp', 'experimental', 'latest', 'preview', 'rc'])

/** Reads the release from an id; returns nothing if the id has no version. */
export function readModelRelease(canonicalId: string): ModelRelease | undefined {
  const [bareId, ...variants] = canonicalId.split(':')
  const segments = bareId.split('-')
  const at = segments.findIndex((segment) => VERSION_SEGMENT.test(segment))
  const found = at < 0 ? undefined : VERSION_SEGMENT.exec(segments[at])
  if (!found) return undefined

  const after = segments.slice(at + 1)
  const unqualified = after.filter((segment) => !QUALIFIER_SEGMENTS.has(segment.toLowerCase()))
  const tierLength = unqualified.findLastIndex((segment) => !BUILD_SEGMENT.test(segment)) + 1
  const build = unqualified.slice(tierLength).join('')
  const line = [...segments.slice(0, at), found[1]].filter(Boolean).join('-')
  return {
    version: Number.parseFloat(found[2]),
    ...(build && { build: Number.parseInt(build, 10) }),
    family: familyOf(segments[0]),
    qualifierCount: after.length - unqualified.length + variants.length,
    series: `${line}|${unqualified.slice(0, tierLength).join('-')}`,
  }
}

const familyOf = (segment: string) => segment.replace(/\d.*$/, '') || segment

/** Whether `release` is newer than `against`. Both must be of the same series. */
export function outranksRelease(release: ModelRelease, against: ModelRelease): boolean {
  const later = release.version - against.version || (release.build ?? 0) - (against.build ?? 0)
  return later === 0 ? release.qualifierCount < against.qualifierCount : later > 0
}

/**
 * Removes `recommended` and `default` from releases that the list shows to be outdated: it recommends a later release of the same line, or
 * the family has moved on to its next generation.
 */
export function demoteSupersededModels(models: readonly AIGatewayModel[]): AIGatewayModel[] {
  const releases = new Map<string, ModelRelease>()
  for (const model of models) {
    const release = isRankedAgainstTheList(model) && readModelRelease(model.canonicalId)
    if (release) releases.set(model.canonicalId, release)
  }
  const newest = new Map<string, ModelRelease>()
  for (const release of releases.values()) {
    const current = newest.get(release.series)
    if (!current || outranksRelease(release, current)) newest.set(release.series, release)
  }
  const generations = readGenerationByFamily([...newest.values()].filter((release) => !isVersionedOnItsOwn(release)))

  return models.map((model) => {
    const release = releases.get(model.canonicalId)
    if (!release || !isRankedAgainstTheList(model)) return model
    const latest = newest.get(release.series) ?? release
    const generation = isVersionedOnItsOwn(release) ? undefined : generations.get(release.family)
    if (!outranksRelease(latest, release) && !(generation !== undefined && Math.floor(release.version) < generation)) return model
    return { ...model, tags: model.tags.filter((tag) => tag !== 'recommended' && tag !== 'default') }
  })
}

/** Only recommended and default models can lose those tags. Our platform's list is curated, so it is left alone. */
const isRankedAgainstTheList = ({ author, tags }: AIGatewayModel) =>
  author !== OUR_MODELS.author && (tags.includes('recommended') || tags.includes('default'))

/**
 * A line with a name of its own before the number has its own generations: `claude-haiku-4.5` is current beside
 * `claude-opus-5`, while `gpt-5.4-mini` belongs to GPT's fifth generation.
 */
const isVersionedOnItsOwn = ({ family, series }: ModelRelease) => !series.startsWith(`${family}|`)

/** The current generation of each family: its highest whole version. */
function readGenerationByFamily(releases: readonly ModelRelease[]): Map<string, number> {
  const generations = new Map<string, number>()
  for (const { family, version } of releases) generations.set(family, Math.max(Math.floor(version), generations.get(family) ?? 0))
  return generations
}

/** Sets `replacedBy` on each model that a newer one in the list replaces, whether or not either is recommended. */
export function markReplacedModels(models: readonly AIGatewayModel[]): AIGatewayModel[] {
  const releases = models.map((model) => ({
    model,
    release: model.author === OUR_MODELS.author ? undefined : readModelRelease(model.canonicalId),
  }))
  const bySeries = Map.groupBy(releases, ({ release }) => release?.series)
  /** Sorts the latest release first and, within a version, the one with the fewest qualifiers. */
  const latestFirst = (one?: ModelRelease, other?: ModelRelease) =>
    one && other ? other.version - one.version || one.qualifierCount - other.qualifierCount : 0
  for (const series of bySeries.values()) series.sort((one, other) => latestFirst(one.release, other.release))

  return releases.map(({ model, release }) => {
    if (!release) return model
    const latest = bySeries.get(release.series)?.find((other) => other.release && other.release.qualifierCount <= release.qualifierCount)
    const isReplaced = latest?.release && latest.release.version > release.version
    return isReplaced ? { ...model, replacedBy: latest.model.canonicalId } : model
  })
}

/** The newest model of the first tier in `tiers` that the list has: a tier's new release needs no change here. */
export function newestOfTiers<Model extends Pick<AIGatewayModel, 'canonicalId'>>(
  models: readonly Model[],
  tiers: readonly string[],
): Model | undefined {
  for (const tier of tiers) {
    let newest: { model: Model; release: ModelRelease | undefined } | undefined
    for (const model of models) {
      if (!model.canonicalId.endsWith(`-${tier}`)) continue
      const release = readModelRelease(model.canonicalId)
      const isNewer = release && (!newest?.release || outranksRelease(release, newest.release))
      if (!newest || isNewer) newest = { model, release }
    }
    if (newest) return newest.model
  }
  return undefined
}
