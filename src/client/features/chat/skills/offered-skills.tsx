/*
 * Copies the loaded skills from the query into an atom, so that readers of the atom need no query
 * of their own.
 */
import { useQuery } from '@tanstack/react-query'
import { useSetAtom } from 'jotai'
import { useEffect } from 'react'
import { SKILL_LIST_OPTIONS } from './use-skills-by-name.ts'
import { composerSkills } from './composer-skills.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { offeredSkillsAtom } from './offered-skills-atom.ts'

/** Loads the skills for the window's composers. Renders nothing. */
export function OfferedSkills() {
  const { data } = useQuery({ ...SKILL_LIST_OPTIONS, queryFn: () => rpcClient.workspace.skill.list.call(), select: composerSkills })
  const offer = useSetAtom(offeredSkillsAtom)
  useEffect(() => {
    // Until the first answer arrives, the atom keeps what it has.
    if (data) offer(data)
  }, [data, offer])
  return null
}
