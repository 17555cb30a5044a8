import rehypeRaw from 'rehype-raw'

/** Parses the HTML in a text. The result must be sanitized afterwards. */
export const htmlStage = { tree: [rehypeRaw] }
