/*
 * Checks `groupSkills` with four skills from two sources, given out of order so that a missing
 * sort would show.
 */
import { expect, test } from 'vitest'
import type { ListedSkill } from '../../../../../main/runtimes/skills/procedures.ts'
import { groupSkills } from './group-skills.ts'

test('skills of one maker are listed together with all their folders, the person’s own first', () => {
  // The cast is needed because just three fields are filled in. They are the ones that
  // `groupSkills` reads.
  const skill = (source: string, path: string) => ({ name: path.split('/').at(-1), path, source }) as ListedSkill
  const groups = groupSkills([
    skill('agents', '/home/sam/.config/agents/skills/weave'),
    skill('agents', '/home/sam/.agents/skills/knit'),
    skill('workspace', '/home/sam/Tesselwick/Skills/sing'),
    skill('agents', '/home/sam/.agents/skills/sew'),
  ])
  // "Yours" moves ahead although its skill came third, and "/.agents" sorts before "/.config".
  expect(groups.map(({ dirs, label, skills }) => [label, skills.map(({ name }) => name), dirs])).toEqual([
    ['Yours', ['sing'], ['/home/sam/Tesselwick/Skills']],
    ['Agents', ['knit', 'sew', 'weave'], ['/home/sam/.agents/skills', '/home/sam/.config/agents/skills']],
  ])
})
