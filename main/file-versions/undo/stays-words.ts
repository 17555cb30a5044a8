/** Why Undo leaves something as it is, in words for the person. */
export const WHY_IT_STAYS = {
  already: 'As before this reply',
  changed: 'Changed since',
  closed: 'This chat can’t change it anymore',
  later: 'Undo a later reply first',
  moved: 'Moved or removed since',
  'no copy': 'No copy was kept: the file was too large, or there were too many',
  taken: 'Something else is in its place',
}

export type Stays = keyof typeof WHY_IT_STAYS
