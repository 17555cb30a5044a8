type Restart = {
  /** The process to wait for. */
  pid: number
  executable: string
  argv: readonly string[]
  /** Whether the shell can be bash, which also lets go of what the old process had open. */
  bash: boolean
}

/** Of the shell's own: what it inherited would stay open for as long as the new app runs. */
const CLOSE_INHERITED = 'for at in /proc/$$/fd/*; do fd=${at##*/}; [ "$fd" -gt 2 ] && eval "exec $fd>&-"; done 2> /dev/null'
/** The app's PATH begins with programs of its own, and may lie in what is being replaced. */
const WAIT_AND_START = 'while kill -0 "$0" 2> /dev/null; do command -p sleep 0.1; done; exec "$@"'

/** A shell that starts the app again once its process has ended. */
export function restartCommand({ argv, bash, executable, pid }: Restart): { program: string; args: string[] } {
  const script = bash ? `${CLOSE_INHERITED}; ${WAIT_AND_START}` : WAIT_AND_START
  return { program: bash ? '/bin/bash' : '/bin/sh', args: ['-c', script, String(pid), executable, ...argv] }
}
