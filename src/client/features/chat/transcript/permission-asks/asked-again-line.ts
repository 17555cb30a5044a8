/** Why a card asks again although the person has answered it: the computer that asked wasn't there to act on the answer. */
export const askedAgainLine = ({ away, computer, here }: { away: { by: string }; computer: string; here: boolean }): string =>
  `You answered from ${away.by} while ${here ? 'this computer' : computer} was away, so it’s asking again.`
