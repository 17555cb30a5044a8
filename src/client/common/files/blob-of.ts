/**
 * Reads a response's body as a blob. While its disk has little room, the browser refuses to keep larger ones as they arrive, but still takes
 * the same bytes from the page. So they are read once more then.
 */
export async function blobOf(response: Response): Promise<Blob> {
  try {
    return await response.blob()
  } catch (error) {
    // Anything else means that the reader has stopped.
    if (!(error instanceof TypeError) || !response.url) throw error
    const again = await fetch(response.url)
    if (!again.ok) throw error
    return new Blob([await again.arrayBuffer()], { type: again.headers.get('content-type') ?? '' })
  }
}
