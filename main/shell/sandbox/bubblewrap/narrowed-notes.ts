import type { Narrowed } from './plan.ts'

const MAX_NOTES = 3
const REFUSALS: Record<Narrowed['access'], RegExp> = {
  read: /read-only file system|EROFS/i,
  closed: /permission denied|EACCES/i,
}

/** Explains why programs get less access to some folders than the rules allow, if their output mentions such a refusal. */
export function narrowedNotes(narrowed: readonly Narrowed[], written: string): string[] {
  return narrowed
    .filter(({ access }) => REFUSALS[access].test(written))
    .slice(0, MAX_NOTES)
    .map(noteOf)
}

function noteOf({ access, because, folder }: Narrowed): string {
  if ('openedFiles' in because)
    return `Programs can't ${access === 'read' ? 'change' : 'read'} ${because.openedFiles.toLocaleString('en-US')} of the files that the person opened to you in ${folder}: they are too many to open one by one. Your file tools still reach them; for programs, ask for the folder.`
  if ('closedPlaces' in because)
    return `Programs can't look into ${folder}: it holds ${because.closedPlaces.toLocaleString('en-US')} closed places, too many to close one by one. Your file tools still reach what is open in it.`
  const { isLink, place } = because
  const reason = isLink ? `the link ${place} leads to a closed place and has to stay` : `nothing may be made at ${place}`
  return `Programs only read ${folder} and what lies in it: ${reason}, and beside it lies too much to hold one by one. Your file tools still change files there; a program can work on a copy in your work folder.`
}
