/** What stands where the words of a chat were taken out. */
export const countOfWords = (characters: number): string => `<${characters} chars>`

/**
 * An error of a request to a model can repeat what the model was told or said: no log or report is to hold a chat. A value stands there as
 * JSON, on one line. Text that is no JSON is quoted around the place where it fails, be it a model's or that of a file. Some services send
 * back the whole request that they refuse.
 */
export const withoutChatWords = (text: string): string =>
  text
    .replace(/((?:validation failed[^\n]{0,300}?: Value|Invalid response data): )([^\n]+)/g, sizeOfWords)
    .replace(/(JSON parsing failed: Text: )([\s\S]+(?=\nError message: )|[\s\S]+)/g, sizeOfWords)
    .replace(/(Unexpected token [\s\S]{1,8}?, )([\s\S]{1,200}?)(?= is not valid JSON)/g, sizeOfWords)
    .replace(/(\bmessages\\*["']?\s?[:=]\s?)(\[ ?\{[^\n]+)/g, sizeOfWords)

const sizeOfWords = (_: string, label: string, words: string) => label + (SIZED.test(words) ? words : countOfWords(words.length))
/** It was taken out before. */
const SIZED = /^<\d+ chars>$/
