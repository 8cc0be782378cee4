/** In the member's home: where chats with no project run. Only they have added folders. */
export const CHAT_FOLDER_NAME = "Brivane Zuza Chat";
