/*
 * Hands the app object down the component tree through a React context.
 */
import { createContext, use } from "react";
import type { App } from "./app.ts";

export const AppContext = createContext<App | undefined>(undefined);

export const useApp = (): App => use(AppContext)!;
