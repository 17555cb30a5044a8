/** The only script for Messages. It prints nothing, so it needs none of the shared helpers. It hasn't been run on a Mac yet. */
export const MESSAGES_SCRIPTS = {
  send: `
on run argv
  set {whom, way, theText} to argv
  tell application id "com.apple.MobileSMS"
    try
      if way is "sms" then
        set route to first account whose service type is SMS and enabled is true
      else
        set route to first account whose service type is iMessage and enabled is true
      end if
    on error why number n
      if n is in {-1719, -1728} then error "no account for it" number 9021
      error why number n
    end try
    send theText to participant whom of route
  end tell
  return ""
end run
`,
} as const
