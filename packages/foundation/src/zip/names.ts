// The name of a zip entry as the person who packed it saw it.
import { isUtf8 } from "node:buffer";

export const ZIP_FLAG_UTF8 = 0x0800;

/** Code page 850 from byte 0x80 on, with a plain space in place of its no-break space at 0xFF. */
export const CP850_HIGH =
  "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒ" +
  "áíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐" +
  "└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀" +
  "ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■ ";

/**
 * macOS and Info-ZIP write UTF-8 without setting the flag for it. Any other name is read in code
 * page 850, which Windows Explorer writes on a Western European Windows.
 */
export function entryName(nameBytes: Buffer, flags: number): string {
  if (flags & ZIP_FLAG_UTF8 || isUtf8(nameBytes)) return nameBytes.toString("utf8");
  return Array.from(nameBytes, (byte) =>
    byte < 0x80 ? String.fromCharCode(byte) : CP850_HIGH[byte - 0x80],
  ).join("");
}
