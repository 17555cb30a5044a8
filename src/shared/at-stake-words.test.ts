/*
 * Checks the wording that the person reads about work that would be cut off. A table of lists goes
 * through `tellAtStake`, and one list through `nameAtStake`.
 */
import { expect, test } from 'vitest'
import { nameAtStake, tellAtStake, type AtStake } from './at-stake-words.ts'
import { NAMED_MAX } from './few-named.ts'

/**
 * Makes one item per name, all with the same kind and fate. Cases about losses can leave the fate
 * out.
 */
const of = (kind: AtStake['kind'], names: string[], fate: AtStake['fate'] = 'lost'): AtStake[] =>
  names.map((name) => ({ kind, name, fate }))

// The last case passes the dictation after the commands but expects it first, because paragraphs
// follow the order of kinds, not of the list. Its text spells out job 0 to job 4 and “2 more” for
// `NAMED_MAX + 2` names, so it fits a `NAMED_MAX` of 5.
test.each<[string, AtStake[], string | undefined]>([
  ['nothing', [], undefined],
  ['what is kept anyway', of('sending', ['Hello'], 'kept'), undefined],
  ['an agent', of('agent', ['Budget'], 'continues'), '“Budget” is still working. It stops here, and you can let it go on next time.'],
  [
    'two agents',
    of('agent', ['Budget', 'Tour'], 'continues'),
    '“Budget” and “Tour” are still working. They stop here, and you can let them go on next time.',
  ],
  ['a page that chose a long title', of('entries', ['Order\n\nform']), 'What you entered in this page may not be saved:\nOrder form'],
  ['a page that is open twice', of('entries', ['Order', 'Order']), 'What you entered in this page may not be saved:\nOrder'],
  [
    'many commands after a dictation',
    [
      ...of(
        'program',
        Array.from({ length: NAMED_MAX + 2 }, (_, at) => `job ${at}`),
      ),
      ...of('dictation', ['Your dictation']),
    ],
    'Your dictation will be lost.\n\nQuitting also stops these commands, which are still running:\njob 0\njob 1\njob 2\njob 3\njob 4\nand 2 more',
  ],
])('the question tells the person of %s', (_what, atStake, told) => expect(tellAtStake(atStake, 'Quitting')).toBe(told))

test('a sentence can name what is under way', () =>
  expect(nameAtStake([...of('entries', ['Order form']), ...of('download', ['film.iso'])])).toBe(
    'what you entered in “Order form” and the download of “film.iso”',
  ))
