/**
 * Sends with the current token and, after a 401, once more with a renewed one. A POST may be sent
 * twice because the cloud refuses a bad token before it keeps anything. A 401 that this returns is
 * therefore the refusal of a token that was just renewed.
 */
export async function sendWithTokenRetry<Answer extends { status: number }>(
  send: (options: { forceRefresh: boolean }) => Promise<Answer>,
): Promise<Answer> {
  const first = await send({ forceRefresh: false });
  return first.status === 401 ? await send({ forceRefresh: true }) : first;
}

export const NOT_SIGNED_IN = {
  message: "Not signed in to Brivane.",
  status: 401,
  code: "not_signed_in",
} as const;

export const isSuccess = ({ status }: { status: number }) => status >= 200 && status < 300;
