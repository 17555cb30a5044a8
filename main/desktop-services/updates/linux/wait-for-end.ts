/**
 * The shell's command to wait until a process has ended. It may keep its id after that, until its parent has collected it, which some never
 * do. Uses the system's default PATH: the app's own begins with its own programs, which may be among those being replaced.
 */
export const waitForEndOf = (pid: string): string =>
  `while kill -0 ${pid} 2> /dev/null && ! command -p grep -q '^State:.[XZ]' /proc/${pid}/status 2> /dev/null; do command -p sleep 0.1; done`
