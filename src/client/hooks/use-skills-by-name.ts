import { useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'

type SkillSummary = {
  /** Every name that the skill answers to. */
  aliases: readonly string[]
  /** The one that means it alone. */
  qualifiedName: string
  /** The person may call it with a slash. */
  userInvocable: boolean
}
/** Reads all skills of the workspace. The window's root hands it over. */
export const SkillListContext = createContext<(() => Promise<readonly SkillSummary[]>) | undefined>(undefined)

const SKILL_LIST_STALE_TIME_MS = 60_000
/** Whoever reads the list of skills shares one answer. */
export const SKILL_LIST_OPTIONS = { queryKey: ['skills'], staleTime: SKILL_LIST_STALE_TIME_MS }
const NONE: ReadonlyMap<string, SkillSummary> = new Map()

/** The workspace's skills under every name by which a message can mention them. */
export function useSkillsByName(enabled = true): { byName: ReadonlyMap<string, SkillSummary>; isSuccess: boolean } {
  const list = useContext(SkillListContext)
  const { data, isSuccess } = useQuery({
    ...SKILL_LIST_OPTIONS,
    queryFn: () => list?.() ?? [],
    enabled: enabled && list !== undefined,
    select: skillsByName,
  })
  return { byName: data ?? NONE, isSuccess }
}

/** Of two skills with one name, the later holds it. */
const skillsByName = (skills: readonly SkillSummary[]): ReadonlyMap<string, SkillSummary> =>
  new Map(skills.flatMap((skill) => [...skill.aliases, skill.qualifiedName].map((name) => [name, skill] as const)))
