import rehypeRaw from 'rehype-raw'

/** Reads the HTML that stands in a text. What it makes is sanitised after it. */
export const htmlStage = { tree: [rehypeRaw] }
