/*
 * Holds the wording for each reason why a workspace couldn't be opened, and picks the explanation
 * to show. On the lost page, `title` is the heading, `line` explains the problem and what to do,
 * and `still` is the status after a retry that ended with that reason. The folder flow also shows
 * `line` in a toast if a folder can't be reached while it is being placed. The main table is a
 * full Record, so a new reason doesn't compile without all three texts. The table of replacements
 * is partial, and a reason that isn't in it keeps its general line.
 */
import type { LostFolder, LostReason } from '@tesselwick/shared/setup.ts'

/** What happened to a workspace that couldn't be opened, and what to do about it. */
export const LOST_WORDS: Record<LostReason, { title: string; line: string; still: string }> = {
  missing: {
    title: 'Couldn’t find your Tesselwick folder',
    line: 'It isn’t where it was. If it’s on a disk or a network drive, connect that and try again.',
    still: 'The folder still isn’t there.',
  },
  emptied: {
    title: 'Couldn’t find your chats',
    line: 'Your Tesselwick folder is there, but your chats aren’t in it. If it’s on a disk or a network drive, connect that and try again.',
    still: 'Your chats still aren’t in the folder.',
  },
  denied: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'Tesselwick isn’t allowed to read and change it. Allow that in the folder’s permissions and try again.',
    still: 'Tesselwick still isn’t allowed to.',
  },
  foreign: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'Some files in it belong to another account, which can happen after a start with “sudo”. Make the folder yours again (“sudo chown -R $USER” and its name), then try again.',
    still: 'Some files in it still belong to another account.',
  },
  locked: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'Its disk is read-only, so nothing you do would be saved. Make the disk writable and try again.',
    still: 'The disk is still read-only.',
  },
  newer: {
    title: 'Your Tesselwick folder needs a newer version',
    line: 'A newer version has used it, and this one would damage it. Update Tesselwick on this computer, then open it again.',
    still: 'It still needs a newer version.',
  },
  damaged: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'Its file “.tesselwick/workspace.json” is damaged or hasn’t fully synced. If the folder is still syncing, wait for it to finish, then try again. If that doesn’t help, restore an earlier copy of the file.',
    still: 'The file is still damaged. If the folder has only just changed, wait a minute and try again.',
  },
  unreadable: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'It can’t be read. If it’s on a disk or a network drive, check the connection and try again.',
    still: 'The folder still can’t be read.',
  },
  unwritable: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'Nothing can be saved in it. The disk may be full. Free some space and try again.',
    still: 'Nothing can be saved there yet.',
  },
  cloud: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'Its files are only online. Have your cloud service keep the folder on this computer, then try again.',
    still: 'The files still aren’t on this computer.',
  },
  slow: {
    title: 'Couldn’t open your Tesselwick folder',
    line: 'It isn’t responding. If it’s on a network drive or a disk that sleeps, give it a moment and try again.',
    still: 'The folder still isn’t responding.',
  },
}

/** What to say instead if the folder's disk is connected. */
const MOVED_OR_DELETED: Partial<Record<LostReason, string>> = {
  missing: 'It was moved or deleted. If it’s in the Trash, put it back and try again. If you moved it, choose it below.',
  emptied: 'Your Tesselwick folder is there, but your chats were moved or deleted. If they’re in the Trash, put them back and try again.',
}

/**
 * Gives the general line unless the disk is there and the reason has a replacement. For `missing`
 * with the disk connected, that is "It was moved or deleted…", since advice to connect the disk
 * wouldn't help. Without the disk, the same reason gives "It isn’t where it was…". `denied` gives
 * its general line either way. The lost page passes its current reason in place of the original
 * one, so the text follows the latest retry.
 */
export const lostLine = ({ isDiskThere, reason }: Pick<LostFolder, 'isDiskThere' | 'reason'>): string =>
  (isDiskThere && MOVED_OR_DELETED[reason]) || LOST_WORDS[reason].line
