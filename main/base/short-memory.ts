import { writeFileSync } from 'node:fs'

/**
 * From 0 to 1000. The browser gives 300 to its pages, the person's window among them. Without a value, an agent's programs would outlive
 * these, and take along what the person has entered there. With the highest one, small ones would have to end for another program's sake.
 */
const ENDS_BEFORE_PAGES = 600

/**
 * When memory runs out, Linux ends this program before the person's windows and pages. What it starts from now on inherits this, so call it
 * right after the start. Other systems choose by themselves.
 */
export function endFirstInShortMemory(pid: number | undefined): void {
  if (process.platform !== 'linux' || pid === undefined) return
  try {
    writeFileSync(`/proc/${pid}/oom_score_adj`, String(ENDS_BEFORE_PAGES))
  } catch {
    // The program has already ended, or belongs to another account.
  }
}
