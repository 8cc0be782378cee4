import { useCallback, useLayoutEffect, useRef } from "react";

/** This near to the end, the member counts as reading along. */
const NEAR_END_PX = 48;

/**
 * Returns the props of a scrolling element that keeps its end in view as it grows. Scrolling up
 * stops that, until the member scrolls back or `restartKey` changes. Articles that are added at its
 * start don't move what is in view.
 */
export function useFollowEnd(restartKey: unknown) {
  const { current: state } = useRef({ isOn: true, top: 0, restartKey, stay() {}, follow() {} });

  useLayoutEffect(() => {
    if (state.restartKey !== restartKey) Object.assign(state, { isOn: true, restartKey });
    state.stay();
    state.follow();
  });

  const ref = useCallback(
    (element: HTMLDivElement) => {
      let first = element.querySelector("article");
      state.stay = () => {
        const known = first;
        first = element.querySelector("article");
        if (!first || !known?.isConnected || known === first) return;
        // The browser's own scroll anchoring is off: it does nothing at the very top.
        element.scrollTop += known.offsetTop - first.offsetTop;
      };
      state.follow = () => {
        if (!state.isOn) return;
        element.scrollTop = element.scrollHeight;
        state.top = element.scrollTop;
      };
      const sizes = new ResizeObserver(state.follow);
      sizes.observe(element);
      return () => sizes.disconnect();
    },
    [state],
  );

  function onScroll({ currentTarget }: { currentTarget: HTMLElement }) {
    const { scrollHeight, scrollTop, clientHeight } = currentTarget;
    const isNearEnd = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
    // The event of our own scrolling may come after the content has grown again.
    state.isOn = isNearEnd || (state.isOn && scrollTop >= state.top);
    state.top = scrollTop;
  }

  return { ref, onScroll };
}
