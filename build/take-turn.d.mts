export function takeTurn(folder: string): () => void
