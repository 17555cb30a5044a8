/** Why Undo leaves something as it is, in words for the person. */
export const WHY_IT_STAYS = {
  already: 'As before this reply',
  away: 'Its disk isn’t connected',
  changed: 'Changed since',
  closed: 'This chat can’t change it anymore',
  later: 'Undo a later reply first',
  commits: 'Commits and stashes stay, since a file that can’t be put back may only be in them',
  next: 'Stays, since it may be the only copy of something that can’t be put back',
  moved: 'Moved or removed since',
  'no copy': 'No copy is left of what it held: it was old, or the disk was short of room',
  taken: 'Something else is in its place',
}

/** Why no copy could be kept in the first place. */
export const WHY_LOST: Readonly<Record<string, string>> = {
  'no room': 'No copy could be kept: there was no room for it on the disk',
  'too slow': 'No copy could be kept: the file was too large',
  unreadable: 'No copy could be kept: the file couldn’t be read',
}
/** The system didn't tell the app what a program did. */
export const UNKNOWN_CHANGE = 'Changed by a program, so no copy was kept'

export type Stays = keyof typeof WHY_IT_STAYS
