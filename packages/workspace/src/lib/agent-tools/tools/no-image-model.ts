/** The failure of a call that found nothing to make an image with; a sign-in wakes the chat to make it. */
export const NO_IMAGE_MODEL = 'no-image-model'
