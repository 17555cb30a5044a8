import type { QueryClient } from '@tanstack/react-query'

/**
 * Asks again for everything on screen, and starts its live streams anew. What is shown stays until the new answers arrive. Queries that were
 * refused would otherwise first wait for their next try.
 */
export async function askAgain(client: QueryClient): Promise<void> {
  await client.cancelQueries()
  await client.invalidateQueries()
}
