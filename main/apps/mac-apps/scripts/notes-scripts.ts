/*
 * Builds the complete AppleScript sources that list folders and list, search, read, create and
 * extend notes. Each script is the shared handlers followed by its own run handler, which takes
 * its arguments by position, so a caller has to pass them in exactly that order. Results are
 * printed as fields joined by US, with RS closing each record; read alone prints a single record
 * without RS and puts the note's text last. An empty account name means the default account,
 * except in folders, which then goes through every account. Expected failures are raised as errors
 * numbered 9011 to 9015, so that they can be told apart.
 */
import { SCRIPT_HELPERS } from './script-helpers.ts'

/**
 * The walk in foldersIn depends on the seen property, which the recursion shares. An id is stored
 * before its folder is entered, so a folder listed by both its account and its parent is returned
 * once. Nothing empties seen, so a second walk over the same account in one run would find
 * nothing. placeOf climbs from a folder until its container is no longer a folder: B inside A in
 * the account iCloud gives "A/B" and "iCloud". searchedFolders compares that whole path, with
 * case, so "B" alone doesn't find it. openNote turns away missing and locked notes before a script
 * touches their text.
 */
const NOTES_HELPERS = `${SCRIPT_HELPERS}
property seen : {}

on accountNamed(wanted)
  tell application id "com.apple.Notes"
    if wanted is "" then return default account
    set found to accounts
  end tell
  return oneCalled(found, wanted, 9011)
end accountNamed

-- An account may list the folders in its folders by itself.
on foldersIn(owner)
  set found to {}
  tell application id "com.apple.Notes" to set children to folders of owner
  repeat with f in children
    set one to contents of f
    tell application id "com.apple.Notes" to set folderId to id of one
    if seen does not contain folderId then
      set end of seen to folderId
      set found to found & {one} & foldersIn(one)
    end if
  end repeat
  return found
end foldersIn

-- The names of its account, and of the folders that lead to it.
on placeOf(one)
  tell application id "com.apple.Notes"
    set trail to name of one
    set owner to container of one
    repeat while class of owner is folder
      set trail to (name of owner) & "/" & trail
      set owner to container of owner
    end repeat
    return {trail, name of owner}
  end tell
end placeOf

on searchedFolders(accountName, wanted)
  set found to foldersIn(accountNamed(accountName))
  if wanted is "" then return found
  repeat with f in found
    considering case
      if (item 1 of placeOf(contents of f)) is wanted then return {contents of f}
    end considering
  end repeat
  error "no such folder" number 9012
end searchedFolders

on noteLine(n)
  tell application id "com.apple.Notes"
    set {trail, accountName} to my placeOf(container of n)
    set parts to {id of n, name of n, trail, accountName, my iso(modification date of n), password protected of n}
  end tell
  return joined(parts, US)
end noteLine

on openNote(wanted)
  tell application id "com.apple.Notes"
    if not (exists (note id wanted)) then error "no such note" number 9013
    if password protected of (note id wanted) then error "locked" number 9014
    return note id wanted
  end tell
end openNote
`

/** The scripts for Notes, by what they do. The caller sorts the notes by date. */
export const NOTES_SCRIPTS = {
  folders: `${NOTES_HELPERS}
on run argv
  set accountName to item 1 of argv
  if accountName is "" then
    tell application id "com.apple.Notes" to set owners to accounts
  else
    set owners to {accountNamed(accountName)}
  end if
  set answer to ""
  repeat with owner in owners
    repeat with f in foldersIn(contents of owner)
      set {trail, ownerName} to placeOf(contents of f)
      tell application id "com.apple.Notes" to set n to count of notes of (contents of f)
      set answer to answer & joined({ownerName, trail, n}, US) & RS
    end repeat
  end repeat
  return answer
end run
`,
  // Asking for all names in a folder is as quick as asking for a single one.
  list: `${NOTES_HELPERS}
on run argv
  set answer to ""
  repeat with f in searchedFolders(item 1 of argv, item 2 of argv)
    set one to contents of f
    set {trail, accountName} to placeOf(one)
    tell application id "com.apple.Notes"
      set ids to id of notes of one
      set titles to name of notes of one
      set changes to modification date of notes of one
      set locks to password protected of notes of one
    end tell
    repeat with i from 1 to count of ids
      set parts to {item i of ids, item i of titles, trail, accountName, iso(item i of changes), item i of locks}
      set answer to answer & joined(parts, US) & RS
    end repeat
  end repeat
  return answer
end run
`,
  search: `${NOTES_HELPERS}
on run argv
  set {query, accountName, wanted} to items 1 thru 3 of argv
  set answer to ""
  repeat with f in searchedFolders(accountName, wanted)
    tell application id "com.apple.Notes"
      set found to (notes of (contents of f) whose name contains query or plaintext contains query)
    end tell
    repeat with n in found
      set answer to answer & noteLine(contents of n) & RS
    end repeat
  end repeat
  return answer
end run
`,
  read: `${NOTES_HELPERS}
on run argv
  set n to openNote(item 1 of argv)
  tell application id "com.apple.Notes" to set theText to plaintext of n
  return noteLine(n) & US & str(theText)
end run
`,
  create: `${NOTES_HELPERS}
on run argv
  set {accountName, wanted, theBody} to argv
  if wanted is "" then
    set owner to accountNamed(accountName)
    tell application id "com.apple.Notes" to set f to default folder of owner
  else
    set f to item 1 of searchedFolders(accountName, wanted)
  end if
  set {trail, ownerName} to placeOf(f)
  tell application id "com.apple.Notes"
    set n to make new note at f with properties {body:theBody}
    return my joined({id of n, name of n, trail, ownerName}, US) & RS
  end tell
end run
`,
  append: `${NOTES_HELPERS}
on run argv
  set n to openNote(item 1 of argv)
  tell application id "com.apple.Notes"
    if (count of attachments of n) > 0 then error "attachments" number 9015
    set body of n to (body of n) & (item 2 of argv)
    return my joined({id of n, name of n}, US) & RS
  end tell
end run
`,
} as const
