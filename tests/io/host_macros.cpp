// Checks that the library's headers compile after those of Qt and X11, which define the following macros. The
// list lacks `PropertyNotify` of X11, since the library has functions with this name. docs/editing.md
// explains how hosts avoid this conflict.

#define emit
#define forever for (;;)
#define foreach(variable, container) for (variable : container)
#define signals public
#define slots

#define Above 0
#define AllValues 0x000F
#define Always 2
#define AutoRepeatModeDefault 2
#define Below 1
#define Bool int
#define Button1 1
#define Complex 0
#define ControlMask (1 << 2)
#define Convex 2
#define CopyFromParent 0L
#define CreateNotify 16
#define CurrentTime 0L
#define CursorShape 0
#define DestroyAll 0
#define DestroyNotify 17
#define DirectColor 5
#define EnterNotify 7
#define Expose 12
#define False 0
#define FillSolid 0
#define FocusIn 9
#define FocusOut 10
#define FontChange 255
#define GrayScale 1
#define HeightValue 0x0008
#define InputOutput 1
#define KeyPress 2
#define KeyRelease 3
#define LineSolid 0
#define MapNotify 19
#define MotionNotify 6
#define NoSymbol 0L
#define NoValue 0x0000
#define Nonconvex 1
#define None 0L
#define NormalState 1
#define Opposite 4
#define ParentRelative 1L
#define ReparentNotify 21
#define ResizeRequest 25
#define StaticColor 2
#define Status int
#define Success 0
#define True 1
#define TrueColor 4
#define Unsorted 0
#define WidthValue 0x0004
#define WindingRule 1

#include "zemfilesdk/zemsdk.h"
