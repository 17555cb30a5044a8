/** Site groups that moved to another window together with their tab. This window must not close their pages. */
export const groupsMovedAway = new Set<string>()
