/*
 * Runs each row of one table through `stepFind` twice, forward and back from the same standing. In
 * the last two columns, a number is the index of a drawn match, and a string names the turn to
 * load and the match to pick in it.
 */
import { expect, test } from 'vitest'
import { stepFind } from './step-find.ts'

// With `active` 1 of 3 drawn, forward crosses gap 2 and takes its oldest turn, `d2`, while back
// crosses gap 1 and takes its newest, `c1`. An `active` of 7 is capped at 3, so forward wraps to
// 0.
test.each([
  ['nothing anywhere', { active: 0, drawn: 0, unloaded: [] }, 'none', 'none'],
  ['only older turns', { active: 0, drawn: 0, unloaded: ['a', 'b'] }, 'a first', 'b last'],
  ['among drawn matches', { active: 1, drawn: 3, unloaded: ['a'] }, 2, 0],
  ['the only match', { active: 0, drawn: 1, unloaded: [] }, 0, 0],
  ['the first one', { active: 0, drawn: 3, unloaded: [] }, 1, 2],
  ['the last one', { active: 2, drawn: 3, unloaded: [] }, 0, 1],
  ['the ends, with older turns above', { active: 0, drawn: 1, unloaded: ['a', 'b'] }, 'a first', 'b before'],
  ['a match that has gone since', { active: 7, drawn: 3, unloaded: [] }, 0, 2],
  ['between turns that are not drawn', { active: 1, drawn: 3, unloaded: ['a', 'b1', 'c1', 'd2', 'e2'] }, 'd2 first', 'c1 before'],
  ['the first one, with newer turns below', { active: 0, drawn: 2, unloaded: ['a2', 'b2'] }, 1, 'b2 last'],
  ['the last one, with turns on both sides', { active: 1, drawn: 2, unloaded: ['a', 'b2'] }, 'b2 first', 0],
])('from %s, next and previous lead on', (_, standing, next, previous) => {
  // A digit in a turn's name is the number of drawn matches above it.
  const unloaded = standing.unloaded.map((id) => ({ id, after: Number(id.slice(1)) }))
  const said = (forward: boolean) => {
    const step = stepFind<{ id: string }>({ ...standing, forward, unloaded })
    return step.kind === 'drawn' ? step.index : step.kind === 'load' ? `${step.turn.id} ${step.pick}` : 'none'
  }
  expect([said(true), said(false)]).toEqual([next, previous])
})
