import { useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'

type SkillSummary = {
  /** All names by which the skill can be called. */
  aliases: readonly string[]
  /** The name that no other skill has. */
  qualifiedName: string
  /** Whether the person may call the skill with a slash. */
  userInvocable: boolean
}
/** Reads all skills of the workspace. The window's root provides the function. */
export const SkillListContext = createContext<(() => Promise<readonly SkillSummary[]>) | undefined>(undefined)

const SKILL_LIST_STALE_TIME_MS = 60_000
/** All readers of the skill list share one answer. */
export const SKILL_LIST_OPTIONS = { queryKey: ['skills'], staleTime: SKILL_LIST_STALE_TIME_MS }
const NONE: ReadonlyMap<string, SkillSummary> = new Map()

/** The workspace's skills, by every name under which a message can mention them. */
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

/** If two skills share a name, it means the later one. */
const skillsByName = (skills: readonly SkillSummary[]): ReadonlyMap<string, SkillSummary> =>
  new Map(skills.flatMap((skill) => [...skill.aliases, skill.qualifiedName].map((name) => [name, skill] as const)))
