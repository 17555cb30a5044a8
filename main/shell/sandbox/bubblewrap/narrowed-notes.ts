import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Narrowed } from './plan.ts'

const MAX_NOTES = 3
const REFUSALS = { read: /read-only file system|EROFS/i, closed: /permission denied|EACCES/i }

/** What a program was started with. */
export type Asked = { cwd: string; args: readonly string[] }

/**
 * Explains why programs get less access to some folders than the rules allow, if their output mentions such a refusal. Nothing refuses what
 * is missing, so there it is enough that the program was to look through the folder, or that a missing file is mentioned.
 */
export function narrowedNotes(narrowed: readonly Narrowed[], written: string, asked: Asked | undefined): string[] {
  return narrowed
    .filter(({ access, because, folder }) =>
      'missing' in because
        ? asked && mayMiss(folder, because.missing, written, asked)
        : access !== 'missing' && REFUSALS[access].test(written),
    )
    .slice(0, MAX_NOTES)
    .map(noteOf)
}

function mayMiss(folder: string, missing: readonly string[], written: string, { args, cwd }: Asked): boolean {
  const looksThrough = [cwd, ...args.map((arg) => path.resolve(cwd, arg))].some((place) => isAtOrIn(place, folder))
  // In the text of a script.
  const isNamed = new RegExp(`${RegExp.escape(folder)}/?(?![\\w./-])`)
  return (
    looksThrough ||
    args.some((arg) => isNamed.test(arg)) ||
    [written, ...args].some((text) => text.includes(`${folder}/`) && missing.some((name) => text.includes(`${folder}/${name}`)))
  )
}

function noteOf({ access, because, folder }: Narrowed): string {
  if ('openedFiles' in because)
    return `Programs can't ${access === 'read' ? 'change' : 'read'} ${because.openedFiles.toLocaleString('en-US')} of the files that the person opened to you in ${folder}: they are too many to open one by one. Your file tools still reach them; for programs, ask for the folder.`
  if ('closedPlaces' in because)
    return `Programs can't look into ${folder}: it holds ${because.closedPlaces.toLocaleString('en-US')} closed places, too many to close one by one. Your file tools still reach what is open in it.`
  if ('missing' in because)
    return `Programs don't see ${because.missing.length.toLocaleString('en-US')} of the files in ${folder}: beside its closed places, it holds too much to show one by one. The shell's own commands and your file tools still reach them; for a program, copy what it needs to your work folder.`
  const { isLink, place } = because
  const reason = isLink ? `the link ${place} leads to a closed place and has to stay` : `nothing may be made at ${place}`
  return `Programs only read ${folder} and what lies in it: ${reason}, and beside it lies too much to hold one by one. Your file tools still change files there; a program can work on a copy in your work folder.`
}
