// Loaded by the desktop's main module before any other: whatever loads earlier could already have
// read a switch.
import { scrubTrustSwitches } from "./trust-switches.ts";

scrubTrustSwitches();
