/**
 * Helpers for the scripts of all apps. They follow the apps' scripting dictionaries; none has been run on a Mac yet.
 *
 * A script gets outside text only as arguments, and prints records. The characters that separate records and fields are replaced by spaces
 * within a field. Otherwise a mail's subject could forge a message. Foundation finds these characters, which AppleScript's own comparison
 * ignores.
 */
export const SCRIPT_HELPERS = `
use framework "Foundation"
use scripting additions

property US : character id 31
property RS : character id 30

on str(v)
  if v is missing value then return ""
  set t to current application's NSString's stringWithString:(v as text)
  set marks to current application's NSCharacterSet's characterSetWithCharactersInString:(US & RS)
  return ((t's componentsSeparatedByCharactersInSet:marks)'s componentsJoinedByString:" ") as text
end str

on twoDigits(n)
  return text -2 thru -1 of ("0" & n)
end twoDigits

on iso(d)
  if d is missing value then return ""
  set theDay to (text -4 thru -1 of ("000" & (year of d))) & "-" & twoDigits((month of d) as integer) & "-" & twoDigits(day of d)
  return theDay & "T" & twoDigits(hours of d) & ":" & twoDigits(minutes of d) & ":" & twoDigits(seconds of d)
end iso

on joined(values, mark)
  set cleaned to {}
  repeat with v in values
    set end of cleaned to str(contents of v)
  end repeat
  set AppleScript's text item delimiters to mark
  set t to cleaned as text
  set AppleScript's text item delimiters to ""
  return t
end joined

-- The one of the things whose name is exactly this.
on oneCalled(things, wanted, failure)
  repeat with thing in things
    set found to contents of thing
    considering case
      if str(name of found) is wanted then return found
    end considering
  end repeat
  error "nothing has the name " & wanted number failure
end oneCalled
`
