/*
 * Builds the AppleScript sources that list, search, read, move and write mail, each with the same
 * helpers in front of its `run` handler. Arguments arrive as one flat list of text. Rows of
 * mailboxes and messages have US between their fields and RS at the end. Several failures carry
 * numbers from 9001 to 9006, which tell them apart. `compose` takes four counted lists after its
 * first four items: `2, a, b, 0, 1, c, 0` means two To recipients, no Cc, one Bcc and no files. It
 * resolves the files and checks the sender before it makes the message, so a failure there leaves
 * no draft.
 */
import { SCRIPT_HELPERS } from './script-helpers.ts'

/**
 * Inside a `tell` block these handlers must be called with `my`, or the call would go to Mail.
 * `messageLines` applies `most` to one mailbox at a time, so a limit of 20 over three mailboxes
 * can give 60 rows. `messageById` tries the common inbox first if neither an account nor a mailbox
 * narrows the search. Its `try` lets the search go on after a mailbox that lacks the message, and
 * 9003 is raised only after the last one. An id that isn't a number fails earlier, at the
 * conversion, with AppleScript's own error. `accountOf` also relies on `try`, for mailboxes
 * without an account.
 */
const MAIL_HELPERS = `${SCRIPT_HELPERS}
on accountNamed(wanted)
  tell application id "com.apple.mail" to set found to accounts
  return oneCalled(found, wanted, 9001)
end accountNamed

on mailboxesOf(owner)
  tell application id "com.apple.mail" to return mailboxes of owner
end mailboxesOf

on searchedMailboxes(accountName, mailboxName)
  if mailboxName is not "" then return {oneCalled(mailboxesOf(accountNamed(accountName)), mailboxName, 9002)}
  if accountName is not "" then return mailboxesOf(accountNamed(accountName))
  tell application id "com.apple.mail" to set owners to (accounts whose enabled is true)
  set boxes to {}
  repeat with owner in owners
    set boxes to boxes & mailboxesOf(contents of owner)
  end repeat
  return boxes
end searchedMailboxes

on person(p)
  tell application id "com.apple.mail" to set {who, place} to {name of p, address of p}
  if str(who) is "" then return str(place)
  return str(who) & " <" & str(place) & ">"
end person

on people(recipients)
  set found to {}
  repeat with p in recipients
    set end of found to person(contents of p)
  end repeat
  return joined(found, ", ")
end people

on accountOf(box)
  tell application id "com.apple.mail"
    try
      return name of account of box
    end try
  end tell
  return ""
end accountOf

on messageLine(m)
  tell application id "com.apple.mail"
    set box to mailbox of m
    set parts to {id of m, my accountOf(box), name of box, my iso(date received of m), sender of m, subject of m, read status of m}
  end tell
  return joined(parts, US)
end messageLine

on messageLines(found, most)
  set answer to ""
  repeat with i from 1 to count of found
    if i > most then exit repeat
    set answer to answer & messageLine(item i of found) & RS
  end repeat
  return answer
end messageLines

on messageById(wanted, accountName, mailboxName)
  set boxes to searchedMailboxes(accountName, mailboxName)
  set wantedId to wanted as integer
  tell application id "com.apple.mail"
    if accountName is "" and mailboxName is "" then set boxes to {inbox} & boxes
    repeat with box in boxes
      try
        set found to first message of (contents of box) whose id is wantedId
        return found
      end try
    end repeat
  end tell
  error "no such message" number 9003
end messageById
`

/** The scripts for Mail, by what they do. Mail lists a mailbox's newest message first. */
export const MAIL_SCRIPTS = {
  mailboxes: `${MAIL_HELPERS}
on run argv
  set answer to ""
  repeat with box in searchedMailboxes(item 1 of argv, "")
    set found to contents of box
    tell application id "com.apple.mail" to set parts to {my accountOf(found), name of found, unread count of found}
    set answer to answer & joined(parts, US) & RS
  end repeat
  return answer
end run
`,
  list: `${MAIL_HELPERS}
on run argv
  set {accountName, mailboxName, unreadOnly, most} to argv
  set most to most as integer
  set answer to ""
  repeat with box in searchedMailboxes(accountName, mailboxName)
    set found to {}
    tell application id "com.apple.mail"
      if unreadOnly is not "" then
        set found to (messages of (contents of box) whose read status is false)
      else
        set n to count of messages of (contents of box)
        if n > most then set n to most
        if n > 0 then set found to messages 1 thru n of (contents of box)
      end if
    end tell
    set answer to answer & messageLines(found, most)
  end repeat
  return answer
end run
`,
  search: `${MAIL_HELPERS}
on run argv
  set {query, accountName, mailboxName, most} to argv
  set answer to ""
  repeat with box in searchedMailboxes(accountName, mailboxName)
    tell application id "com.apple.mail"
      set found to (messages of (contents of box) whose subject contains query or sender contains query)
    end tell
    set answer to answer & messageLines(found, most as integer)
  end repeat
  return answer
end run
`,
  read: `${MAIL_HELPERS}
on run argv
  set {wanted, accountName, mailboxName} to argv
  set m to messageById(wanted, accountName, mailboxName)
  tell application id "com.apple.mail"
    set parts to {my people(to recipients of m), my people(cc recipients of m)}
    set fileNames to {}
    try
      set fileNames to name of every mail attachment of m
    end try
    set end of parts to my joined(fileNames, ", ")
    set end of parts to content of m
  end tell
  return messageLine(m) & US & joined(parts, US)
end run
`,
  move: `${MAIL_HELPERS}
on run argv
  set {wanted, accountName, mailboxName, target} to argv
  set m to messageById(wanted, accountName, mailboxName)
  tell application id "com.apple.mail"
    try
      set boxes to mailboxes of account of mailbox of m
    on error
      set boxes to mailboxes
    end try
  end tell
  set box to oneCalled(boxes, target, 9005)
  tell application id "com.apple.mail"
    move m to box
    return my joined({my accountOf(box), name of box}, US) & RS
  end tell
end run
`,
  // Given an unknown sender, Mail would silently use another account. It reads attachments later, in its own time.
  compose: `${MAIL_HELPERS}
on run argv
  set {mode, theSubject, theBody, theSender} to items 1 thru 4 of argv
  set lists to {}
  set i to 5
  repeat 4 times
    set n to (item i of argv) as integer
    if n is 0 then
      set end of lists to {}
    else
      set end of lists to items (i + 1) thru (i + n) of argv
    end if
    set i to i + n + 1
  end repeat
  set {toPeople, ccPeople, bccPeople, filePaths} to lists
  set theFiles to {}
  repeat with filePath in filePaths
    set end of theFiles to (POSIX file (contents of filePath)) as alias
  end repeat
  tell application id "com.apple.mail"
    set owners to (accounts whose enabled is true)
    if (count of owners) is 0 then error "no account" number 9004
    if theSender is not "" then
      set isKnown to false
      repeat with owner in owners
        repeat with ownAddress in (get email addresses of (contents of owner))
          set known to contents of ownAddress
          if theSender is known or theSender ends with ("<" & known & ">") then set isKnown to true
        end repeat
      end repeat
      if not isKnown then error "no account in Mail sends from " & theSender & "." number 9006
    end if
    set m to make new outgoing message with properties {subject:theSubject, content:theBody, visible:(mode is not "send")}
    if theSender is not "" then set sender of m to theSender
    repeat with p in toPeople
      make new to recipient at end of to recipients of m with properties {address:(contents of p)}
    end repeat
    repeat with p in ccPeople
      make new cc recipient at end of cc recipients of m with properties {address:(contents of p)}
    end repeat
    repeat with p in bccPeople
      make new bcc recipient at end of bcc recipients of m with properties {address:(contents of p)}
    end repeat
    repeat with theFile in theFiles
      tell content of m to make new attachment with properties {file name:(contents of theFile)} at after last paragraph
    end repeat
    if mode is "send" then
      if (count of theFiles) > 0 then delay 2
      if not (send m) then error "Mail didn't take the message to send."
    else
      activate
    end if
  end tell
  return ""
end run
`,
} as const
